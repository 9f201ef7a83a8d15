import { Worker } from "node:worker_threads";
import { type MailCrypto, mailCrypto } from "./mailCrypto";

export interface CryptoJob {
  id: number;
  name: keyof MailCrypto;
  args: unknown[];
}

type Answer = { id: number; result: unknown } | { id: number; error: string };

interface Waiting {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** The same operations on another thread, which starts with the first secure message. */
export function threadedMailCrypto(script: string): MailCrypto {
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

  const run = (name: keyof MailCrypto, args: unknown[]): Promise<unknown> =>
    new Promise((resolve, reject) => {
      thread ??= start();
      const id = ++lastId;
      waiting.set(id, { resolve, reject });
      thread.postMessage({ id, name, args } satisfies CryptoJob);
    });

  const names = Object.keys(mailCrypto) as (keyof MailCrypto)[];
  return Object.fromEntries(
    names.map((name) => [name, (...args: unknown[]) => run(name, args)]),
  ) as unknown as MailCrypto;
}
