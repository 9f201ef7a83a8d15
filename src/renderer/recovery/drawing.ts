/**
 * Tells the core whose content the page is drawing, before the work starts. If the page then hangs, the core knows
 * which mail, letter or plug-in to blame (`services/recovery/blame.ts`).
 */
import type { DrawingNote, Drawn } from "../../common/records/drawing";

declare global {
  /** Provided by the window that shows the page. Unlike a request, it reaches the core while a script is running. */
  var nuveloNote: ((note: string) => void) | undefined;
}

/** The browser paints in the background, and starts up to two more frames before it has finished one. */
const FRAMES_UNTIL_PAINTED = 4;

const marks = new Set<{ stage: keyof DrawingNote; drawn: Drawn }>();
let lastNote = "";

function sendNote(): void {
  const note: DrawingNote = { working: [], changing: [], shown: [] };
  for (const { stage, drawn } of marks) note[stage].push(drawn);
  const text = JSON.stringify(note);
  if (text !== lastNote) globalThis.nuveloNote?.(text);
  lastNote = text;
}

/** Lists something in the note. Returns how to take it off again. */
export function mark(stage: keyof DrawingNote, drawn: Drawn): () => void {
  const entry = { stage, drawn };
  marks.add(entry);
  sendNote();
  return () => {
    marks.delete(entry);
    sendNote();
  };
}

/** Resolves when the page as it is now has been painted. A hidden page paints nothing, and isn't waited for. */
export async function painted(): Promise<void> {
  for (let frame = 0; frame < FRAMES_UNTIL_PAINTED && !document.hidden; frame++) {
    await new Promise(requestAnimationFrame);
  }
}

/** For a change that the browser will lay out and paint by itself. */
export function markUntilPainted(drawn: Drawn): void {
  void painted().then(mark("changing", drawn));
}

export function workOn<T>(drawn: Drawn, work: () => T): T {
  const done = mark("working", drawn);
  try {
    return work();
  } finally {
    done();
  }
}

let lastTurn = Promise.resolve();

/** For drawing that can wait: one thing at a time, so that a hang has only one suspect. */
export function drawInTurn(draw: () => void | Promise<void>): Promise<void> {
  const turn = lastTurn.then(painted).then(draw);
  lastTurn = turn.catch(() => {});
  return turn;
}
