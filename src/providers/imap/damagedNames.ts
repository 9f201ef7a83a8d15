import type { ImapFlow, MessageStructureObject } from "imapflow";
import addressParser from "nodemailer/lib/addressparser";
import type { EmailAddress, MessageEnvelope } from "../../common/records/messages";
import { parseHeaderFields } from "../../core/categories/headers";
import { decodeHeader } from "../../core/mime/headerCharset";
import { uidSets } from "./uids";

/** Takes the place of every letter that isn't UTF-8. */
const UNREADABLE = "\ufffd";

const ADDRESS_FIELDS = { from: "from", to: "to", cc: "cc", bcc: "bcc", replyTo: "reply-to" } as const;
const HEADER_FIELDS = ["subject", ...Object.values(ADDRESS_FIELDS)];

export type ListedNames = Pick<MessageEnvelope, "subject" | keyof typeof ADDRESS_FIELDS>;

const addressesOf = (mail: ListedNames): EmailAddress[] => [
  ...(mail.from ? [mail.from] : []),
  ...mail.to,
  ...mail.cc,
  ...mail.bcc,
  ...mail.replyTo,
];

/** Whether the subject or a name contains letters that couldn't be read. */
export const isDamaged = (mail: ListedNames): boolean =>
  mail.subject.includes(UNREADABLE) || addressesOf(mail).some(({ name }) => name.includes(UNREADABLE));

/**
 * Reads subjects and names again that were written in the charset of the text. Servers list them as they are, and only
 * few messages have them, so their headers are fetched separately.
 */
export async function repairNames(
  client: ImapFlow,
  damaged: ReadonlyMap<number, { mail: ListedNames; charset: string | null }>,
  clean: { subject(text: string): string; name(text: string): string },
): Promise<void> {
  for (const range of uidSets([...damaged.keys()])) {
    for await (const message of client.fetch(range, { uid: true, headers: HEADER_FIELDS }, { uid: true })) {
      const { mail, charset } = damaged.get(message.uid) ?? {};
      if (!mail || !message.headers) continue;
      const fields = parseHeaderFields(decodeHeader(message.headers, charset));
      if (mail.subject.includes(UNREADABLE)) mail.subject = clean.subject(fields.subject ?? "");
      const written = Object.values(ADDRESS_FIELDS).map((name) => fields[name] ?? "");
      const names = new Map(
        written
          .flatMap((field) => addressParser(field, { flatten: true }))
          .map(({ address, name }) => [address.toLowerCase(), name]),
      );
      for (const person of addressesOf(mail)) {
        const name = person.name.includes(UNREADABLE) && names.get(person.email.toLowerCase());
        if (name) person.name = clean.name(name);
      }
    }
  }
}

/** The charset of the first text in a message. */
export function textCharset(part: MessageStructureObject | undefined): string | null {
  if (!part) return null;
  const isText = part.type?.toLowerCase().startsWith("text/");
  if (isText && part.parameters?.charset) return part.parameters.charset;
  for (const child of part.childNodes ?? []) {
    const charset = textCharset(child);
    if (charset) return charset;
  }
  return null;
}
