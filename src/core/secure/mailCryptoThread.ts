import { parentPort } from "node:worker_threads";
import { mailCrypto } from "./mailCrypto";
import type { CryptoJob } from "./threadedMailCrypto";

// Runs as a thread of its own, so that a large message doesn't hold up the window.
parentPort?.on("message", async ({ id, name, args }: CryptoJob) => {
  const work = mailCrypto[name] as (...args: unknown[]) => Promise<unknown>;
  const answer = await work(...args).then(
    (result) => ({ id, result }),
    (error: Error) => ({ id, error: error.message }),
  );
  parentPort?.postMessage(answer);
});
