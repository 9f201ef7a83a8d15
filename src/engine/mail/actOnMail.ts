import type { BulkOp } from "../../common/records/bulk";
import type { MessageSummary } from "../../common/records/messages";
import type { MessageFlagPatch } from "../../common/records/requests";
import { flagPatch } from "../../core/bulk/bulkOps";
import type { EngineContext } from "../context";
import type { LocalDrafts } from "../letters/localDrafts";
import type { ActionLog } from "./actionLog";
import { idsOf } from "./affectedMail";
import { putInTab } from "./categories";
import { applyFlags, deleteForever, type IfNoFolder, moveMail } from "./changeMail";
import { changeLabelsInBulk } from "./labels";

/**
 * Applies an action to downloaded mail, whether it was selected individually or as a whole view. The ids may also be
 * those of letters without a copy on the server.
 */
export function actOnMail(
  context: EngineContext,
  localDrafts: LocalDrafts,
  ids: readonly string[],
  op: BulkOp,
  log: ActionLog,
  ifNoFolder: IfNoFolder,
): void {
  const messages = () => context.store.getMessages(ids).filter(isHere);
  switch (op.kind) {
    case "read":
    case "unread":
    case "star":
    case "unstar": {
      const patch = flagPatch(op)!;
      const needing = messages().filter(({ flags }) => !hasFlags(flags, patch));
      log.addUndo(applyFlags(context, needing, patch), needing.length);
      break;
    }
    case "label": {
      const existing = idsOf(messages());
      const labels = [op.labelId];
      log.addUndo(
        changeLabelsInBulk(context, existing, op.on ? labels : [], op.on ? [] : labels),
        existing.length,
      );
      break;
    }
    case "tab": {
      const existing = idsOf(messages());
      log.addUndo(putInTab(context, existing, op.category, "user"), existing.length);
      break;
    }
    case "deleteForever": {
      const { remainingMessages, beingSentCount } = localDrafts.deleteLetters(ids);
      log.beingSentCount += beingSentCount;
      deleteForever(context, remainingMessages.filter(isHere));
      break;
    }
    case "trash": {
      const { remainingMessages, beingSentCount, undo } = localDrafts.deleteLetters(ids);
      log.beingSentCount += beingSentCount;
      // Undo runs these in reverse: the move first, then the letters, whose new copies replace the ones moved back.
      for (const inverse of undo) log.addUndo(inverse, 1);
      moveMail(context, remainingMessages.filter(isHere), op, log, ifNoFolder);
      break;
    }
    default: {
      const { messages, letterCount } = localDrafts.separateLetters(ids);
      log.beingWrittenCount += letterCount;
      moveMail(context, messages.filter(isHere), op, log, ifNoFolder);
    }
  }
}

const isHere = ({ flags }: MessageSummary) => !flags.deleted;
const hasFlags = (flags: MessageSummary["flags"], { seen, flagged }: MessageFlagPatch) =>
  (seen === undefined || flags.seen === seen) && (flagged === undefined || flags.flagged === flagged);
