import { Refusal } from "../../common/codedError";
import type { Draft } from "../../common/records/drafts";
import type { EngineContext, EngineService } from "../context";
import type { LetterStates } from "./letterStates";

/**
 * The window may still save while the program is locked, so that the last edits before the lock aren't lost. This must
 * not allow writing a new letter or sending one.
 */
export class SavingWhileLocked implements EngineService {
  private openAtLock: readonly string[] = [];

  constructor(
    private readonly context: EngineContext,
    private readonly states: LetterStates,
  ) {}

  onLockChanged(locked: boolean): void {
    this.openAtLock = locked ? this.states.openIds : [];
  }

  /** While locked, refuses every letter that wasn't open when the lock engaged. */
  assertSavable(draftId: string): void {
    if (this.context.deps.lock.isLocked() && !this.openAtLock.includes(draftId)) throw new Refusal("locked");
  }

  /** The draft as it may be saved now. While locked, it keeps its stored send time. */
  savableDraft(draft: Draft): Draft {
    const { store, deps } = this.context;
    this.assertSavable(draft.id);
    return deps.lock.isLocked()
      ? { ...draft, sendAt: store.getDraftMetadata(draft.id)?.sendAt ?? null }
      : draft;
  }
}
