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

/** Keeps an open letter in the note. Must come before the hook that builds the editor. */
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

/** Gives the letter time for what is about to be pasted into it. */
export function markPaste(id: string, data: DataTransfer): void {
  const size = Math.max(data.getData("text/html").length, data.getData("text/plain").length);
  markUntilPainted({ kind: "letter", id, size });
}
