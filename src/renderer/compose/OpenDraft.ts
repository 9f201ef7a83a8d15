import type { Draft } from "../../common/records/drafts";
import { useStore } from "../store/store";
import { stored } from "./outgoing";

/**
 * The draft of one compose window. The store holds it, and others change it there too: plug-ins, look-ups, other
 * controls. So every change starts from what the store has at that moment.
 */
export class OpenDraft {
  private changed = false;
  /** Set from the moment a send begins: nothing may be saved over what is leaving. */
  leaving = false;
  private underWay: Promise<unknown> = Promise.resolve();

  constructor(private latest: Draft) {}

  /** For changes that take a while and build on each other: one after the other. */
  enqueue<Result>(change: () => Promise<Result>): Promise<Result> {
    const done = this.underWay.then(change);
    this.underWay = done.catch(() => {});
    return done;
  }

  /** Waits for changes of that kind: until then text and sender may not belong together. */
  async changesMade(): Promise<void> {
    await this.underWay;
  }

  /** The store's entry, or null once the window is closed. */
  entry(): Draft | null {
    const entry = useStore.getState().composers.find(({ id }) => id === this.latest.id) ?? null;
    if (entry) this.latest = entry;
    return entry;
  }

  get current(): Draft {
    return this.entry() ?? this.latest;
  }

  /** A change by the writer: the next save takes it along. */
  patch(fields: Partial<Draft>): void {
    this.changed = true;
    this.complete(fields);
  }

  /** Adds what was only looked up. */
  complete(fields: Partial<Draft>): void {
    const entry = this.entry();
    if (!entry) return;
    this.latest = { ...entry, ...fields };
    useStore.getState().updateCompose(this.latest);
  }

  /** There is nothing left to save. */
  settle(): void {
    this.changed = false;
  }

  /** Fails with the reason when the core can't keep them; the next call tries again. */
  async saveChanges(): Promise<void> {
    if (!this.changed || this.leaving) return;
    this.changed = false;
    try {
      await mail.compose.saveDraft(stored(this.current));
    } catch (error) {
      this.changed = true;
      throw error;
    }
  }
}
