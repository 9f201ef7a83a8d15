import { SerialQueue } from "../../common/serialQueue";
import { nextTurn } from "../turns";
import type { Work } from "./workThread";

/**
 * The same functions, but each call waits for the one before it. If a thread works on several jobs at once, nobody can
 * tell which of them has blocked or killed it.
 */
export function oneAtATime(work: Work): Work {
  const jobs = new SerialQueue();
  const runInQueue = (run: Work[string], args: never[]) =>
    jobs.run(async () => {
      // The result of the job before leaves the thread first.
      await nextTurn();
      return run(...args);
    });
  return Object.fromEntries(
    Object.entries(work).map(([name, run]) => [name, (...args: never[]) => runInQueue(run, args)]),
  );
}
