import { type Draft, isOpenedAtStart, type SendErrorNote } from "../../common/records/drafts";
import { nowIso } from "../../core/ids";
import type { EngineContext } from "../context";
import type { LetterStates } from "./letterStates";

/** Tells the user why a letter is still in Drafts. */
export const unsentNote = (kind: SendErrorNote["kind"]): SendErrorNote => ({
  kind,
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
  /** Called with the window's answer to the last question. */
  onAnswer: (mayQuit: boolean) => void = () => {};
  /** The last save of each letter, while it runs and after it has failed. */
  private readonly unsaved = new Map<string, Draft | Promise<Draft>>();

  constructor(
    private readonly context: EngineContext,
    private readonly states: LetterStates,
  ) {}

  /** Resolves when the window has nothing left to finish, to whether all of its letters are saved. */
  async finishInWindow(): Promise<boolean> {
    await this.askWindow("compose:finish");
    await this.finishSaves();
    return !this.states.openIds.some((id) => this.unsaved.has(id));
  }

  /** Asks the user whether to quit although a letter can't be saved. */
  confirmLoss(): Promise<boolean> {
    this.context.deps.window()?.show();
    return this.askWindow("compose:unsaved");
  }

  private async askWindow(question: "compose:finish" | "compose:unsaved"): Promise<boolean> {
    const window = this.context.deps.window();
    if (!window || window.destroyed || this.states.openIds.length === 0) return true;
    return new Promise((resolve) => {
      this.onAnswer = resolve;
      window.on("closed", () => resolve(true));
      this.context.emit(question, {});
    });
  }

  /** Call for each save by the window, so that a quit waits for it on a slow disk, and asks if it fails. */
  async addSave(draftId: string, save: Draft | Promise<Draft>): Promise<Draft> {
    this.unsaved.set(draftId, save);
    const draft = await save;
    if (this.unsaved.get(draftId) === save) this.unsaved.delete(draftId);
    return draft;
  }

  async finishSaves(): Promise<void> {
    await Promise.allSettled(this.unsaved.values());
  }

  listInterrupted(): string[] {
    return this.context.store
      .listDrafts()
      .filter(({ id, sendError }) => isOpenedAtStart(sendError) && this.states.of(id) === "written")
      .map(({ id }) => id);
  }
}
