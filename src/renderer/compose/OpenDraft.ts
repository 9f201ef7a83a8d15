import type { Draft } from "../../common/records/drafts";
import { SerialQueue } from "../../common/serialQueue";
import { useStore } from "../store/store";
import { toStoredDraft } from "./toOutgoing";

/**
 * The draft of one compose window. It is kept in the store, where plug-ins, look-ups and other controls
 * change it too, so every change starts from the store's current value.
 */
export class OpenDraft {
  private changed = false;
  /** Set as soon as sending begins, so that no save overwrites the outgoing letter. */
  isSending = false;
  private readonly slowChanges = new SerialQueue();

  constructor(private lastInStore: Draft) {}

  /** Runs slow changes that depend on each other one at a time. */
  enqueue<Result>(change: () => Promise<Result>): Promise<Result> {
    return this.slowChanges.run(change);
  }

  /** Waits for the queued changes. Until they finish, the text and the sender may not match. */
  waitForSlowChanges(): Promise<void> {
    return this.slowChanges.run(() => {});
  }

  /** The store's entry, or null once the window is closed. */
  findInStore(): Draft | null {
    const entry = useStore.getState().composers.find(({ id }) => id === this.lastInStore.id) ?? null;
    if (entry) this.lastInStore = entry;
    return entry;
  }

  get current(): Draft {
    return this.findInStore() ?? this.lastInStore;
  }

  /** Applies a change by the user, to be included in the next save. */
  patch(fields: Partial<Draft>): void {
    this.changed = true;
    this.patchWithoutSaving(fields);
  }

  /** Adds looked-up values without marking the draft as changed. */
  patchWithoutSaving(fields: Partial<Draft>): void {
    const entry = this.findInStore();
    if (!entry) return;
    this.lastInStore = { ...entry, ...fields };
    useStore.getState().updateCompose(this.lastInStore);
  }

  /** Marks the draft as having nothing left to save. */
  markUnchanged(): void {
    this.changed = false;
  }

  /** Rejects with the reason if the core can't save the changes; the next call tries again. */
  async saveChanges(): Promise<void> {
    if (!this.changed || this.isSending) return;
    this.changed = false;
    try {
      await mail.compose.saveDraft(toStoredDraft(this.current));
    } catch (error) {
      this.changed = true;
      throw error;
    }
  }
}
