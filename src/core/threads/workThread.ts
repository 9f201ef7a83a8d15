import { Worker } from "node:worker_threads";
import { CodedError } from "../../common/codedError";

/** Functions that take and return plain data, so that they can run on any thread. */
export type Work = Record<string, (...args: never[]) => Promise<unknown>>;

export interface Job {
  id: number;
  name: string;
  args: unknown[];
}

export interface Failure {
  message: string;
  /** Only for a `CodedError`. */
  code?: string;
  detail?: string | undefined;
}

export type Answer = { id: number; result: unknown } | { id: number; error: Failure };

interface Waiting extends Job {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** Longer than any legitimate message takes on a slow machine. */
const LONGEST_SILENCE_MS = 120_000;

/**
 * The functions of a thread that starts with the first call; its script hands them to `serveWork`. A job that
 * kills the thread, or blocks it for too long, fails; the others continue on a new thread.
 */
export function onThread<W extends Work>(script: string, longestSilence = LONGEST_SILENCE_MS): W {
  const waiting = new Map<number, Waiting>();
  let thread: Worker | null = null;
  let watch: NodeJS.Timeout | undefined;
  let lastId = 0;

  /** Restarts the time limit. Its timer also keeps the process alive until every job has its answer. */
  const listen = () => {
    clearTimeout(watch);
    if (waiting.size > 0) watch = setTimeout(() => restart(new Error("took too long")), longestSilence);
  };

  const start = (): Worker => {
    const started = new Worker(script);
    started.on("message", (answer: Answer) => {
      const job = waiting.get(answer.id);
      waiting.delete(answer.id);
      listen();
      if ("error" in answer) job?.reject(errorOf(answer.error));
      else job?.resolve(answer.result);
    });
    let reason = new Error("the thread ended");
    started.on("error", (error) => {
      reason = error;
    });
    // The error can overtake answers given before it; the exit can't.
    started.on("exit", () => restart(reason));
    // Last, since a listener for messages would keep the process alive again.
    started.unref();
    return started;
  };

  /** The oldest job is the one that was running. */
  const restart = (reason: Error) => {
    thread?.removeAllListeners();
    // Errors of a thread that is being terminated don't matter.
    thread?.on("error", () => {});
    void thread?.terminate();
    thread = null;
    const [atWork, ...others] = waiting.values();
    if (atWork) waiting.delete(atWork.id);
    for (const job of others) post(job);
    listen();
    atWork?.reject(reason);
  };

  const post = ({ id, name, args }: Job) => {
    thread ??= start();
    thread.postMessage({ id, name, args } satisfies Job);
  };

  const run = (name: string, args: unknown[]): Promise<unknown> =>
    new Promise((resolve, reject) => {
      const job = { id: ++lastId, name, args, resolve, reject };
      post(job);
      waiting.set(job.id, job);
      if (waiting.size === 1) listen();
    });

  // Any name works: importing the script to list its functions would load the very libraries that belong on
  // the thread.
  return new Proxy({} as W, {
    get:
      (_, name) =>
      (...args: unknown[]) =>
        run(String(name), args),
  });
}

const errorOf = ({ code, message, detail }: Failure) =>
  code === undefined ? new Error(message) : new CodedError(code, message, detail);
