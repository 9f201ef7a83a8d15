import type { DraftPictures } from "../../common/heldPictures";
import type { Draft, DraftAttachment } from "../../common/records/drafts";
import type { EmailAddress } from "../../common/records/messages";
import { joinInTurns } from "../turns";
import { embedDataImages } from "./embedImages";

const MAILER = "Nuvelo Mail";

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
  /** The pictures that the HTML names instead of holding them. */
  pictures?: DraftPictures;
  /** Only for the copy that is filed in Sent. */
  keepBcc?: boolean;
}

/** Builds the message that is sent, filed or kept as the server's copy of a draft. */
export async function buildRaw(draft: Draft, options: BuildRawOptions): Promise<Buffer> {
  // Read on first use: the window would wait for it at the program's start.
  const { default: MailComposer } = await import("nodemailer/lib/mail-composer");
  const { html, images } = embedDataImages(options.htmlOverride ?? draft.html, options.pictures);
  const message = new MailComposer({
    from: toComposerAddress({ name: options.fromName, email: draft.identityEmail }),
    to: draft.to.map(toComposerAddress),
    cc: draft.cc.map(toComposerAddress),
    bcc: draft.bcc.map(toComposerAddress),
    subject: inOneLine(draft.subject),
    text: draft.text,
    html,
    messageId: options.messageId,
    inReplyTo: draft.inReplyTo ? `<${draft.inReplyTo}>` : undefined,
    references: draft.references.map((id) => `<${id}>`).join(" ") || undefined,
    attachments: [...draft.attachments.map(toComposerAttachment), ...images],
    headers: {
      ...(options.requestMdn && { "Disposition-Notification-To": draft.identityEmail }),
      "X-Mailer": MAILER,
      ...(options.sendId && { [SEND_ID_HEADER]: options.sendId }),
    },
    date: new Date(),
    icalEvent: draft.icalEvent && { filename: "invite.ics", ...draft.icalEvent },
    disableUrlAccess: true,
  }).compile();
  message.keepBcc = options.keepBcc ?? false;
  const pieces: Buffer[] = [];
  for await (const piece of message.createReadStream()) pieces.push(piece as Buffer);
  return joinInTurns(pieces);
}

/** Received names and titles go into new mail, and could hold line ends that no header field may have. */
const inOneLine = (text: string) => text.replace(/\p{Cc}+/gu, " ");

function toComposerAddress({ name, email }: EmailAddress) {
  return { name: inOneLine(name).replaceAll('"', ""), address: email };
}

function toComposerAttachment(attachment: DraftAttachment) {
  const { filename, mimeType, contentId, isInline, base64, path } = attachment;
  return {
    filename: inOneLine(filename),
    contentType: mimeType,
    ...(contentId && {
      cid: contentId,
      contentDisposition: isInline ? ("inline" as const) : ("attachment" as const),
    }),
    ...(base64 !== undefined || !path ? { content: Buffer.from(base64 ?? "", "base64") } : { path }),
  };
}
