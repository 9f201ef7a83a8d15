import type { MailDb } from "../mailDb";

/** The addresses that can have a key or certificate of the user's own, in lower case. */
export function identityAddresses(db: MailDb): string[] {
  return db.listAccounts().flatMap(({ identities }) => identities.map(({ email }) => email.toLowerCase()));
}
