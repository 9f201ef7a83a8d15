import type { ContactInput, ContactSource } from "../../common/records/contacts";
import type { MailDb } from "../../core/mailDb";

/** Each contact takes several writes, so only a few fit into one turn. */
const WRITE_BATCH_MIN = 10;

/** Stores contacts step by step, until `signal` is aborted. */
export async function writeContacts(
  db: MailDb,
  accountId: string | null,
  source: ContactSource,
  contacts: readonly ContactInput[],
  signal?: AbortSignal,
): Promise<void> {
  await db.writeInTurns(contacts, WRITE_BATCH_MIN, (part) => {
    signal?.throwIfAborted();
    db.book.upsertContacts(accountId, source, part);
  });
}

export async function deleteContacts(
  db: MailDb,
  accountId: string | null,
  source: ContactSource,
  sourceIds: readonly string[],
  signal: AbortSignal,
): Promise<void> {
  await db.writeInTurns(sourceIds, WRITE_BATCH_MIN, (part) => {
    signal.throwIfAborted();
    db.book.deleteContacts(accountId, source, part);
  });
}
