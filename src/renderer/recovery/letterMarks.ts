import { useEffect, useState } from "react";
import type { Drawn } from "../../common/records/drawing";
import { mark, markUntilPainted } from "./drawing";

const sources = new Map<string, Drawn>();

/** Call before opening a new letter whose text comes from a mail or a plug-in. */
export function setLetterSource(draftId: string, source: Drawn): void {
  sources.set(draftId, source);
}

/** Keeps an open letter in the note. Must come before the hook that builds the editor. */
export function useLetterMarks(draftId: string): void {
  useState(() => {
    const drawn = sources.get(draftId) ?? { kind: "letter", id: draftId };
    // React puts the editor on the page before the next microtask.
    queueMicrotask(mark("working", drawn));
    markUntilPainted(drawn);
  });
  useEffect(() => {
    sources.delete(draftId);
    return mark("shown", { kind: "letter", id: draftId });
  }, [draftId]);
}
