import type { ContactImportResult, ContactInput } from "../../common/records/contacts";
import { csvToContacts, firstLineOf } from "../../core/contacts/readCsv";
import { parseVCards, vcardToInput } from "../../core/contacts/readVCards";
import type { MailDb } from "../../core/mailDb";
import { runInTurns } from "../../core/turns";
import { writeContacts } from "./writeContacts";

const HEADER_CHARS = 4096;

/** The format of a contacts file; null when it is neither. */
export function importFormat(filename: string, text: string): "vcard" | "csv" | null {
  if (/BEGIN:VCARD/i.test(text.slice(0, HEADER_CHARS)) || /\.(?:vcf|vcard)$/i.test(filename)) return "vcard";
  if (/\.(?:csv|tsv|txt)$/i.test(filename)) return "csv";
  const header = firstLineOf(text);
  return /e-?mail/i.test(header) && /[,;\t]/.test(header) ? "csv" : null;
}

/** Importing the same file again updates the contacts from the first import. */
export async function importContacts(
  db: MailDb,
  filename: string,
  text: string,
): Promise<ContactImportResult> {
  const format = importFormat(filename, text);
  if (!format) return { imported: 0, skipped: 0, error: "format" };
  const contacts: ContactInput[] = [];
  let skipped = 0;
  if (format === "csv") await runInTurns(csvToContacts(text), (contact) => contact && contacts.push(contact));
  else {
    await runInTurns(parseVCards(text), (card) => {
      if (!card) return;
      // "vcf" is the collection that holds imported cards.
      if (card.emails.length + card.phones.length > 0) contacts.push(vcardToInput(card, "vcf"));
      else skipped++;
    });
  }
  await writeContacts(db, null, "import", contacts);
  return { imported: contacts.length, skipped, error: null };
}
