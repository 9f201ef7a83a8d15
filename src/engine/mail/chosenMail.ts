import { CodedError } from "../../common/codedError";
import type { EngineContext } from "../context";
import { ActionLog } from "./actionLog";
import { followMoved, isGone } from "./movedMail";
import { StepRunner } from "./stepRunner";

const CHANGE_BATCH = 50;

/**
 * Makes the change and logs an undo step for each finished part. Add one even if another device has just deleted the
 * mail: the window offers Undo all the same, and without a step it would undo the user's previous action.
 */
type Change = (ids: string[], log: ActionLog) => void;

/**
 * Changes the mail that the user has chosen, as one entry on the undo stack. A few messages are changed
 * immediately. Many are changed in steps, and Undo and the next such action wait until they are done. Mail that another
 * device has moved since is changed last, since it has to be found first.
 */
export async function changeChosenMail(
  context: EngineContext,
  label: string,
  chosen: string[],
  change: Change,
): Promise<ActionLog> {
  const { undo, store } = context;
  const ids = chosen.filter((id) => !isGone(context, id));
  const goneIds = chosen.filter((id) => isGone(context, id));
  while (undo.runningAction) await undo.runningAction;
  const steps = new StepRunner(context);
  const log = new ActionLog();
  const changePart = (part: string[]) => change(part, log);
  try {
    if (ids.length <= CHANGE_BATCH) {
      if (ids.length > 0 || goneIds.length === 0) changePart(ids);
    } else {
      const working = steps
        .changeInBatches(store.sortByFolder(ids), changePart)
        .finally(() => steps.announceFolders());
      undo.runningAction = working.catch(() => {});
      await working;
    }
    if (goneIds.length > 0) {
      const found = await followMoved(context, goneIds);
      if (found.length > 0) changePart(found);
      else if (ids.length === 0) throw new CodedError("message-gone", "Message not found");
    }
    return log;
  } finally {
    const inverses = log.undo.map(({ inverse }) => inverse).reverse();
    if (inverses.length > 0) undo.push(label, () => steps.runAll(inverses));
    undo.runningAction = null;
  }
}
