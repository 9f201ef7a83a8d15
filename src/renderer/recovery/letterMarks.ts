import { useEffect, useState } from "react";
import type { Draft } from "../../common/records/drafts";
import type { Drawn } from "../../common/records/drawing";
import { mark, markRendering, markUntilPainted } from "./drawing";

/** The note needn't change with every key that is typed. */
const SIZE_STEP = 10_000;

const sources = new Map<string, Drawn>();

/** Call before opening a new letter whose text comes from a mail or a plug-in. */
export function setLetterSource(draftId: string, source: Drawn): void {
  sources.set(draftId, source);
}

/**
 * Names an open letter as a suspect while it is open. Call it before the hook that builds the editor, since that work
 * can hang, too.
 */
export function useLetterMarks({ id, html }: Draft): void {
  const size = html.length - (html.length % SIZE_STEP);
  useState(() => {
    const drawn: Drawn = { kind: "letter", id, ...sources.get(id), size };
    markRendering(drawn);
    markUntilPainted(drawn);
  });
  useEffect(() => {
    sources.delete(id);
    return mark("shown", { kind: "letter", id, size });
  }, [id, size]);
}

/** Names the letter as a suspect while pasted text is drawn; the size gives it more time. */
export function markPaste(id: string, data: DataTransfer): void {
  const size = Math.max(data.getData("text/html").length, data.getData("text/plain").length);
  markUntilPainted({ kind: "letter", id, size });
}
