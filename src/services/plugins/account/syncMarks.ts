import type { MailDb } from "../../../core/mailDb";

const MARKS = "plugins.sync.marks";
const DIRTY = "plugins.sync.dirty";
const DISMISSED = "plugins.sync.dismissed";
const DISMISSED_MAX = 200;

/** This computer's record of its last syncs with the plug-in account; it survives restarts and sign-outs. */
export class SyncMarks {
  /** Counts each plug-in's changes since the start, so that a push knows whether it sent the last one. */
  private readonly changes = new Map<string, number>();

  constructor(private readonly store: MailDb) {}

  /** The account's timestamp for each plug-in when it was last in sync. */
  get markById(): Record<string, string> {
    return this.store.getKv<Record<string, string>>(MARKS, {});
  }

  setMark(id: string, time: string | null): void {
    const { [id]: _, ...others } = this.markById;
    this.store.setKv(MARKS, time === null ? others : { ...others, [id]: time });
  }

  get dirtyIds(): string[] {
    return this.store.getKv<string[]>(DIRTY, []);
  }

  markDirty(id: string): void {
    this.changes.set(id, this.changeCount(id) + 1);
    this.store.setKv(DIRTY, [...new Set([...this.dirtyIds, id])]);
  }

  changeCount(id: string): number {
    return this.changes.get(id) ?? 0;
  }

  clearDirty(id: string): void {
    const others = this.dirtyIds.filter((dirty) => dirty !== id);
    this.store.setKv(DIRTY, others);
  }

  /** The dismissed offers to install a plug-in from the account, by their keys (`offerKey`). */
  get dismissedOffers(): string[] {
    return this.store.getKv<string[]>(DISMISSED, []);
  }

  dismiss(offers: readonly string[]): void {
    this.store.setKv(DISMISSED, [...this.dismissedOffers, ...offers].slice(-DISMISSED_MAX));
  }
}
