import type { SendErrorNote } from "../../common/records/drafts";
import { nowIso } from "../../core/ids";
import type { EngineContext } from "../context";
import type { LetterStates } from "./letterStates";

/** Tells the user that a letter was neither sent nor complete when the program quit. */
export const interruptedNote = (): SendErrorNote => ({
  kind: "interrupted",
  at: nowIso(),
  sizeBytes: 0,
  limitBytes: null,
  provider: null,
  domain: null,
});

/**
 * Letters that still wait in the window for something when the program quits, such as a large file. The window gets time
 * to finish them; what it can't finish is shown to the user at the next start.
 */
export class UnfinishedLetters {
  private onFinished = () => {};
  private readonly saves = new Set<unknown>();

  constructor(
    private readonly context: EngineContext,
    private readonly states: LetterStates,
  ) {}

  /** Resolves when the window has nothing left to finish. */
  async finishInWindow(): Promise<void> {
    const window = this.context.deps.window();
    if (!window || window.destroyed || this.states.openIds.length === 0) return;
    await new Promise<void>((resolve) => {
      this.onFinished = resolve;
      window.on("closed", resolve);
      this.context.emit("compose:finish", {});
    });
  }

  /** Called when the window has finished its letters. */
  markFinished(): void {
    this.onFinished();
  }

  /** Call for each save by the window, so that a quit waits for it on a slow disk, too. */
  async addSave<T>(save: T | Promise<T>): Promise<T> {
    this.saves.add(save);
    try {
      return await save;
    } finally {
      this.saves.delete(save);
    }
  }

  async finishSaves(): Promise<void> {
    await Promise.allSettled(this.saves);
  }

  listInterrupted(): string[] {
    return this.context.store
      .listDrafts()
      .filter(({ id, sendError }) => sendError?.kind === "interrupted" && this.states.of(id) === "written")
      .map(({ id }) => id);
  }
}
