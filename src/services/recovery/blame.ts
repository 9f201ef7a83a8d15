import type { DrawingNote, Drawn } from "../../common/records/drawing";
import type { PageLoss } from "../../desktop/desktop";

const isSame = (a: Drawn, b: Drawn) => a.kind === b.kind && a.id === b.id;

/** Decides what made the page hang or crash. In doubt it blames nothing. */
export class Blame {
  /** What was on screen at the last hang that had no culprit. */
  private suspects: Drawn[] = [];

  culpritOf({ cause, note }: PageLoss): Drawn | null {
    if (!note) return null;
    const { working, changing, shown } = JSON.parse(note) as DrawingNote;
    if (working.length > 0) return working.at(-1)!;
    // Mail runs no scripts, and plug-ins run theirs in other processes.
    if (cause === "script" || cause === "killed") return null;

    const isCapable = ({ kind }: Drawn) => kind !== "pluginFrame" || cause === "painting";
    const changed = onlyOne(changing.filter(isCapable));
    if (changed || cause === "crash") return changed;

    const present = [...changing, ...shown].filter(isCapable);
    const again = onlyOne(present.filter((drawn) => this.suspects.some((other) => isSame(drawn, other))));
    this.suspects = again ? [] : present;
    return again;
  }
}

function onlyOne([first, ...others]: Drawn[]): Drawn | null {
  return first && others.every((other) => isSame(first, other)) ? first : null;
}
