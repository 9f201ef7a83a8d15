import type { Connection } from "../store/connection";

/** People the user has written to, answered or keeps in an address book. */
export const KNOWN = "(sent_weight > 0 OR replied > 0 OR book_sources <> '')";

const revisions = new WeakMap<Connection, number>();

/** A number that changes whenever someone becomes known, is known no more, or gets another name. */
export function knownPeopleRevision(db: Connection): number {
  return revisions.get(db) ?? 0;
}

export function noteKnownPeopleChanged(db: Connection): void {
  revisions.set(db, knownPeopleRevision(db) + 1);
}
