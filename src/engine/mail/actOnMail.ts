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
import { changeLabels } from "./labels";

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
  const loadMessages = () => context.store.getMessages(ids).filter(isNotDeleted);
  switch (op.kind) {
    case "read":
    case "unread":
    case "star":
    case "unstar": {
      const patch = flagPatch(op)!;
      const messagesToChange = loadMessages().filter(({ flags }) => !hasFlags(flags, patch));
      log.addUndo(applyFlags(context, messagesToChange, patch), messagesToChange.length);
      break;
    }
    case "label": {
      const existing = idsOf(loadMessages());
      const labels = [op.labelId];
      log.addUndo(changeLabels(context, existing, op.on ? labels : [], op.on ? [] : labels), existing.length);
      break;
    }
    case "tab": {
      const existing = idsOf(loadMessages());
      log.addUndo(putInTab(context, existing, op.category, "user"), existing.length);
      break;
    }
    case "deleteForever": {
      const { remainingMessages, beingSentCount } = localDrafts.deleteLetters(ids);
      log.beingSentCount += beingSentCount;
      deleteForever(context, remainingMessages.filter(isNotDeleted));
      break;
    }
    case "trash": {
      const { remainingMessages, beingSentCount, undo } = localDrafts.deleteLetters(ids);
      log.beingSentCount += beingSentCount;
      // Undo runs these in reverse: the move first, then the letters, whose new copies replace the ones moved back.
      for (const inverse of undo) log.addUndo(inverse, 1);
      moveMail(context, remainingMessages.filter(isNotDeleted), op, log, ifNoFolder);
      break;
    }
    default: {
      const { ordinaryMessages, letterCount } = localDrafts.separateLetters(ids);
      log.beingWrittenCount += letterCount;
      moveMail(context, ordinaryMessages.filter(isNotDeleted), op, log, ifNoFolder);
    }
  }
}

const isNotDeleted = ({ flags }: MessageSummary) => !flags.deleted;
const hasFlags = (flags: MessageSummary["flags"], { seen, flagged }: MessageFlagPatch) =>
  (seen === undefined || flags.seen === seen) && (flagged === undefined || flags.flagged === flagged);
