import { readdirSync, readFileSync } from "node:fs";

export interface ThreadTime {
  id: string;
  /** Processor time since it started. */
  usedMs: number;
  /** Stopped by a signal or a debugger. */
  isStopped: boolean;
}

const MS_PER_TICK = 10;

/** The threads of a process; empty if it has exited. */
export function threadTimes(pid: number): ThreadTime[] {
  const folder = `/proc/${pid}/task`;
  return unlessGone(() => readdirSync(folder)).flatMap((id) =>
    unlessGone(() => [readStat(id, readFileSync(`${folder}/${id}/stat`, "utf8"))]),
  );
}

function readStat(id: string, stat: string): ThreadTime {
  // The thread's name, in brackets, may contain spaces.
  const fields = stat.slice(stat.lastIndexOf(")") + 2).split(" ");
  const [state, userTicks, systemTicks] = [fields[0], Number(fields[11]), Number(fields[12])];
  return { id, usedMs: (userTicks + systemTicks) * MS_PER_TICK, isStopped: state === "T" || state === "t" };
}

function unlessGone<T>(read: () => T[]): T[] {
  try {
    return read();
  } catch {
    return [];
  }
}
