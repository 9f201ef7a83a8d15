import type { EngineContext } from "../context";
import type { Inverse } from "../undoStack";
import { Steps } from "./steps";

const CHANGED_AT_ONCE = 50;

/**
 * Makes a change. Calls `canUndo` for each finished part, so a change that fails halfway can be undone too. It must do so
 * even if another device has just deleted the mail: the window still offers Undo, which must not undo something else.
 */
type Change = (ids: string[], canUndo: (inverse: Inverse) => void) => void;

/**
 * Changes the mail that the user has chosen, as one entry on the undo stack. A few messages are changed
 * immediately. Many are changed in steps, and Undo and the next such action wait until they are done.
 */
export async function changeChosen(
  context: EngineContext,
  label: string,
  ids: string[],
  change: Change,
): Promise<void> {
  const { undo, store } = context;
  while (undo.underWay) await undo.underWay;
  const steps = new Steps(context);
  const inverses: Inverse[] = [];
  const changePart = (part: string[]) => change(part, (inverse) => inverses.push(inverse));
  try {
    if (ids.length <= CHANGED_AT_ONCE) {
      changePart(ids);
    } else {
      const working = steps.each(store.sortByFolder(ids), changePart).finally(() => steps.end());
      undo.underWay = working.catch(() => {});
      await working;
    }
  } finally {
    if (inverses.length > 0) undo.push(label, () => steps.takeAll(inverses.reverse()));
    undo.underWay = null;
  }
}
