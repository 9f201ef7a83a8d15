import type { BulkOp, MailMove } from "../../common/records/bulk";
import type { MessageSummary } from "../../common/records/messages";
import type { FlagPatch } from "../../common/records/requests";
import { flagPatch } from "../../core/bulk/plan";
import type { EngineContext } from "../context";
import type { LocalDrafts } from "../letters/localDrafts";
import type { CanUndo } from "../undoStack";
import { idsOf } from "./affectedMail";
import { putInTab } from "./categories";
import { applyFlags, deleteForever, moveMail } from "./changeMail";
import { relabel } from "./labels";

/** Called while an action runs, so it also has the parts that were done before a failure. */
export interface Outcome {
  canUndo: CanUndo;
  /** This many messages have no folder to go to. Without this callback that is an error. */
  staysPut?(count: number, move: MailMove): void;
  /** This many letters can't be deleted any more, since they are being sent. */
  onTheirWay(count: number): void;
  /** This many letters stay in Drafts, where they are being written. */
  beingWritten(count: number): void;
}

/**
 * Applies an action to downloaded mail, whether it was selected individually or as a whole view. The ids may also be
 * those of letters without a copy on the server.
 */
export function actOnMail(
  context: EngineContext,
  localDrafts: LocalDrafts,
  ids: readonly string[],
  op: BulkOp,
  outcome: Outcome,
): void {
  const { canUndo } = outcome;
  const messages = () => context.store.getMessages(ids).filter(isHere);
  /** Deletes the letters behind the ids, and returns the messages that are left to delete. */
  const withoutLetters = (canPutBack: CanUndo) => {
    const letters = localDrafts.deleteAmong(ids);
    if (letters.onTheirWay > 0) outcome.onTheirWay(letters.onTheirWay);
    for (const inverse of letters.putBack) canPutBack(inverse, 1);
    return letters.messages.filter(isHere);
  };

  switch (op.kind) {
    case "read":
    case "unread":
    case "star":
    case "unstar": {
      const patch = flagPatch(op)!;
      const needing = messages().filter(({ flags }) => !hasFlags(flags, patch));
      canUndo(applyFlags(context, needing, patch), needing.length);
      break;
    }
    case "label": {
      const there = idsOf(messages());
      const labels = [op.labelId];
      canUndo(relabel(context, there, op.on ? labels : [], op.on ? [] : labels), there.length);
      break;
    }
    case "tab": {
      const there = idsOf(messages());
      canUndo(putInTab(context, there, op.category, "user"), there.length);
      break;
    }
    case "deleteForever":
      deleteForever(
        context,
        withoutLetters(() => {}),
      );
      break;
    case "trash":
      // Undo runs these in reverse: the move first, then the letters, whose new copies replace the ones moved back.
      moveMail(context, withoutLetters(canUndo), op, canUndo, outcome.staysPut);
      break;
    default: {
      const chosen = localDrafts.setApart(ids);
      if (chosen.letters > 0) outcome.beingWritten(chosen.letters);
      moveMail(context, chosen.messages.filter(isHere), op, canUndo, outcome.staysPut);
    }
  }
}

const isHere = ({ flags }: MessageSummary) => !flags.deleted;
const hasFlags = (flags: MessageSummary["flags"], { seen, flagged }: FlagPatch) =>
  (seen === undefined || flags.seen === seen) && (flagged === undefined || flags.flagged === flagged);
