import type { Suspect } from "../../common/records/suspects";
import type { PageLoss } from "../../desktop/desktop";

const isSame = (a: Suspect, b: Suspect) => a.kind === b.kind && a.id === b.id;
const isFrame = ({ kind }: Suspect) => kind === "pluginFrame";

/** Decides what made the page hang or crash. In doubt it blames nothing. */
export class Blame {
  /** The items on screen at the last hang that had no culprit. */
  private suspects: Suspect[] = [];

  findCulprit({ cause, note }: PageLoss): Suspect | null {
    // "killed" means ended from outside, not by the watchdog.
    if (!note || cause === "killed") return null;
    // What the page's script was working on, what had just changed, what was being painted, and all that was shown.
    const { working, changing, painting, shown } = note;
    if (cause === "painting") {
      // A frame can change at any time without the page knowing, so it is always a suspect beside the others.
      const recent = painting.length > 0 ? [...painting, ...shown.filter(isFrame)] : [];
      return onlyOne(recent) ?? this.findRepeatOffender([...painting, ...shown]);
    }
    if (working.length > 0) return working.at(-1)!;
    // Mail runs no scripts, and plug-ins run theirs in other processes.
    if (cause === "script") return null;

    const recent = onlyOne(changing.filter((suspect) => !isFrame(suspect)));
    if (recent || cause === "crash") return recent;
    return this.findRepeatOffender([...changing, ...shown].filter((suspect) => !isFrame(suspect)));
  }

  /** The only item that was also present at the last hang. If there is none, remembers these for the next. */
  private findRepeatOffender(present: Suspect[]): Suspect | null {
    const again = onlyOne(present.filter((suspect) => this.suspects.some((other) => isSame(suspect, other))));
    this.suspects = again ? [] : present;
    return again;
  }
}

function onlyOne([first, ...others]: Suspect[]): Suspect | null {
  return first && others.every((other) => isSame(first, other)) ? first : null;
}
