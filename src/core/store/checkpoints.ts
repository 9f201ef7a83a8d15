import { existsSync, statSync } from "node:fs";
import { createRequire } from "node:module";
import { Worker } from "node:worker_threads";

/** The size of the log from which it is worth folding in. */
const WORTHWHILE_BYTES = 4 * 1024 * 1024;

const [FREE, RUNNING, STOPPED] = [0, 1, 2];

const WORKER = `
const { parentPort, workerData } = require("node:worker_threads");
const { driver, path, pragmas, state } = workerData;
const Database = require(driver);
let planned = false;

parentPort.on("message", () => {
  if (planned) return;
  planned = true;
  setTimeout(() => {
    planned = false;
    if (Atomics.compareExchange(state, 0, ${FREE}, ${RUNNING}) !== ${FREE}) return;
    try {
      const db = new Database(path, { fileMustExist: true });
      for (const pragma of pragmas) db.pragma(pragma);
      db.pragma("wal_checkpoint(PASSIVE)");
      db.close();
    } finally {
      Atomics.store(state, 0, ${FREE});
      Atomics.notify(state, 0);
    }
  }, 200);
});
`;

/**
 * Folds the write-ahead log into the database on a thread of its own. SQLite would do it at the end of some
 * write, and the window would stand still meanwhile.
 */
export class Checkpoints {
  private readonly state = new Int32Array(new SharedArrayBuffer(4));
  private worker: Worker | null = null;

  /** The pragmas open the encrypted file. */
  constructor(
    private readonly path: string,
    private readonly pragmas: readonly string[],
  ) {}

  /** Call after a write. */
  written(): void {
    const log = `${this.path}-wal`;
    if (!existsSync(log) || statSync(log).size < WORTHWHILE_BYTES) return;
    this.worker ??= this.start();
    this.worker.postMessage(null);
  }

  /** Waits for a running one; the database can be closed afterwards. */
  stop(): void {
    while (Atomics.compareExchange(this.state, 0, FREE, STOPPED) === RUNNING) {
      Atomics.wait(this.state, 0, RUNNING);
    }
    void this.worker?.terminate();
  }

  private start(): Worker {
    const driver = createRequire(import.meta.url).resolve("better-sqlite3-multiple-ciphers");
    const { path, pragmas, state } = this;
    const worker = new Worker(WORKER, { eval: true, workerData: { driver, path, pragmas, state } });
    worker.on("error", (error) => console.warn("[store] the log is folded in later:", error));
    worker.unref();
    return worker;
  }
}
