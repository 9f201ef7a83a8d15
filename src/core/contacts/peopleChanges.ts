import type { Store } from "../store/store";

/** The SQL condition for people whom the user has written to, has answered or keeps in an address book. */
export const IS_KNOWN_PERSON = "(sent_weight > 0 OR replied > 0 OR book_sources <> '')";

const changes = new WeakMap<Store, Set<string>>();

/** People who became known, are no longer known, or were renamed since the last call. */
export function takeChangedPeople(store: Store): Iterable<string> {
  const changed = changes.get(store) ?? [];
  changes.delete(store);
  return changed;
}

export function noteKnownPersonChanged(store: Store, email: string): void {
  const changed = changes.get(store);
  if (changed) changed.add(email);
  else changes.set(store, new Set([email]));
}
