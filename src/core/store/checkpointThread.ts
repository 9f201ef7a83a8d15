import { setTimeout as sleep } from "node:timers/promises";
import Database from "better-sqlite3-multiple-ciphers";
import { exposeToMainThread } from "../workerThreads/exposeToMainThread";
import { CHECKPOINTING, IDLE, type WriteAheadLog } from "./checkpointState";

const BURST_MS = 200;

let isPlanned = false;

function checkpoint({ path, pragmas, state }: WriteAheadLog): boolean {
  // The database is being closed, so the checkpoint is no longer needed.
  if (Atomics.compareExchange(state, 0, IDLE, CHECKPOINTING) !== IDLE) return true;
  let db: Database.Database | undefined;
  try {
    db = new Database(path, { fileMustExist: true });
    for (const pragma of pragmas) db.pragma(pragma);
    const [result] = db.pragma("wal_checkpoint(PASSIVE)") as { log: number; checkpointed: number }[];
    return result?.log === result?.checkpointed;
  } finally {
    db?.close();
    Atomics.store(state, 0, IDLE);
    Atomics.notify(state, 0);
  }
}

const work = {
  /** False while a reader still needs a part of the log. */
  checkpointNow: async (log: WriteAheadLog) => checkpoint(log),

  /** Runs one checkpoint for a whole burst of writes. */
  async checkpointSoon(log: WriteAheadLog): Promise<void> {
    if (isPlanned) return;
    isPlanned = true;
    await sleep(BURST_MS);
    isPlanned = false;
    checkpoint(log);
  },
};

export type CheckpointWork = typeof work;

exposeToMainThread(work);
