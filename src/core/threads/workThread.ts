import { Worker } from "node:worker_threads";

/** Functions that take plain data and answer it, so that they can run anywhere. */
export type Work = Record<string, (...args: never[]) => Promise<unknown>>;

export interface Job {
  id: number;
  name: string;
  args: unknown[];
}

export type Answer = { id: number; result: unknown } | { id: number; error: string };

interface Waiting {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** The functions of a thread that starts with the first call; its script hands them to `serveWork`. */
export function onThread<W extends Work>(script: string): W {
  const waiting = new Map<number, Waiting>();
  let thread: Worker | null = null;
  let lastId = 0;

  const start = (): Worker => {
    const started = new Worker(script);
    started.unref();
    started.on("message", (answer: Answer) => {
      const job = waiting.get(answer.id);
      waiting.delete(answer.id);
      if ("error" in answer) job?.reject(new Error(answer.error));
      else job?.resolve(answer.result);
    });
    started.on("error", (error) => {
      thread = null;
      for (const job of waiting.values()) job.reject(error);
      waiting.clear();
    });
    return started;
  };

  const run = (name: string, args: unknown[]): Promise<unknown> =>
    new Promise((resolve, reject) => {
      thread ??= start();
      const id = ++lastId;
      waiting.set(id, { resolve, reject });
      thread.postMessage({ id, name, args } satisfies Job);
    });

  // Their names are known to the script alone: to read it here would load all that the thread is there for.
  return new Proxy({} as W, {
    get:
      (_, name) =>
      (...args: unknown[]) =>
        run(String(name), args),
  });
}
