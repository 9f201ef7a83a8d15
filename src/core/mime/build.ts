import { isUtf8 } from "node:buffer";
import { readFile } from "node:fs/promises";
import { Readable } from "node:stream";
import type { DraftPictures } from "../../common/draftPictures";
import type { Draft, DraftAttachment } from "../../common/records/drafts";
import type { EmailAddress } from "../../common/records/messages";
import { withAsciiDomain } from "../domains";
import { inSlices, joinInTurns } from "../turns";
import { embedDataImages } from "./embedImages";

/** Marks all copies of one send as the program's own. */
export const SEND_ID_HEADER = "X-Nuvelo-Send-Id";
/** The same as earlier versions wrote it; only searched for. */
export const LEGACY_SEND_ID_HEADER = "X-ZM47-Send-Id";

export interface BuildRawOptions {
  messageId: string;
  fromName: string;
  /** Ask the recipients for a read receipt. */
  requestMdn: boolean;
  sendId?: string;
  /** Sent in place of the draft's own HTML. */
  htmlOverride?: string;
  /** The pictures that the HTML refers to instead of containing them. */
  pictures?: DraftPictures;
  /** Reads an attached file that is stored encrypted; null for one that isn't encrypted. */
  readEncryptedFile?: ((path: string) => Promise<Buffer | null>) | undefined;
  /** Only for the copy that is filed in Sent. */
  keepBcc?: boolean;
}

/** Builds the message that is sent, filed or kept as the server's copy of a draft. */
export async function buildRaw(draft: Draft, options: BuildRawOptions): Promise<Buffer> {
  // Imported on first use, so that it doesn't delay the window at start-up.
  const { default: MailComposer } = await import("nodemailer/lib/mail-composer");
  const { html, images } = embedDataImages(options.htmlOverride ?? draft.html, options.pictures);
  const from = toComposerAddress({ name: options.fromName, email: draft.identityEmail });
  const files = await Promise.all(
    draft.attachments.map((file) =>
      toComposerAttachment(file, options.readEncryptedFile ?? (async () => null)),
    ),
  );
  const message = new MailComposer({
    from,
    to: draft.to.map(toComposerAddress),
    cc: draft.cc.map(toComposerAddress),
    bcc: draft.bcc.map(toComposerAddress),
    subject: inOneLine(draft.subject),
    text: draft.text,
    html,
    messageId: options.messageId,
    inReplyTo: draft.inReplyTo ? `<${draft.inReplyTo}>` : undefined,
    references: draft.references.map((id) => `<${id}>`).join(" ") || undefined,
    attachments: [...files, ...images],
    headers: {
      ...(options.requestMdn && { "Disposition-Notification-To": await formatHeaderAddress(from) }),
      "X-Mailer": "Nuvelo Mail",
      ...(options.sendId && { [SEND_ID_HEADER]: options.sendId }),
    },
    date: new Date(),
    icalEvent: draft.icalEvent && { filename: "invite.ics", ...draft.icalEvent },
    disableUrlAccess: true,
    // Some servers refuse to store mail with other line endings.
    newline: "windows",
  }).compile();
  message.keepBcc = options.keepBcc ?? false;
  const pieces: Buffer[] = [];
  for await (const piece of message.createReadStream()) pieces.push(piece as Buffer);
  return joinInTurns(pieces);
}

/**
 * Received names and titles go into new mail, and could contain line breaks, which a header must not have.
 */
const inOneLine = (text: string) => text.replace(/\p{Cc}+/gu, " ");

function toComposerAddress({ name, email }: EmailAddress) {
  // Within a word, the sign marks a Hebrew abbreviation, such as that for "Dr".
  return { name: inOneLine(name).replace(/(?<!\p{L})"|"(?!\p{L})/gu, ""), address: email };
}

/** Formats an address for a header field that the composer copies verbatim. */
async function formatHeaderAddress({ name, address }: { name: string; address: string }) {
  const { encodeWord } = await import("nodemailer/lib/mime-funcs");
  const phrase = /^[\w '-]*$/.test(name) ? name : encodeWord(name, "Q", 52);
  const asciiAddress = withAsciiDomain(address);
  return { prepared: true, foldLines: true, value: phrase ? `${phrase} <${asciiAddress}>` : asciiAddress };
}

async function toComposerAttachment(
  attachment: DraftAttachment,
  readEncryptedFile: NonNullable<BuildRawOptions["readEncryptedFile"]>,
) {
  const { filename, mimeType, contentId, isInline, base64, path } = attachment;
  const isText = /^text\//i.test(mimeType);
  // A read failure is reported later, when the message is assembled.
  const readText = (file: string) => (isText ? readFile(file).catch(() => null) : null);
  const bytes =
    base64 === undefined && path
      ? ((await readEncryptedFile(path)) ?? (await readText(path)))
      : Buffer.from(base64 ?? "", "base64");
  return {
    filename: inOneLine(filename),
    // Mail programs guess the charset of an attached text unless it is declared.
    contentType: isText && bytes && isUtf8(bytes) ? `${mimeType}; charset=utf-8` : mimeType,
    ...(contentId && {
      cid: contentId,
      contentDisposition: isInline ? ("inline" as const) : ("attachment" as const),
    }),
    ...(bytes ? { content: Readable.from(inSlices(bytes), { objectMode: false }) } : { path }),
  };
}
