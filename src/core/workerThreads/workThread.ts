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

export type Reply = { id: number; result: unknown } | { id: number; error: Failure };

interface PendingJob extends Job {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** Longer than any legitimate message takes on a slow machine. */
const JOB_TIMEOUT_MS = 120_000;

/**
 * The functions of a thread that starts with the first call; its script hands them to `exposeToMainThread`. A job that
 * kills the thread, or blocks it for too long, fails; the others continue on a new thread.
 */
export function createThreadProxy<W extends Work>(script: string, timeoutMs = JOB_TIMEOUT_MS): W {
  const thread = new WorkThread(script, timeoutMs);
  // Any name works: importing the script to list its functions would load the very libraries that belong on
  // the thread.
  return new Proxy({} as W, {
    get:
      (_, name) =>
      (...args: unknown[]) =>
        thread.call(String(name), args),
  });
}

class WorkThread {
  /** In the order in which the thread does them. */
  private readonly pendingJobs = new Map<number, PendingJob>();
  private worker: Worker | null = null;
  private timeout: NodeJS.Timeout | undefined;
  private lastId = 0;

  constructor(
    private readonly script: string,
    private readonly timeoutMs: number,
  ) {}

  call(name: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const job = { id: ++this.lastId, name, args, resolve, reject };
      // First, so that arguments that can't be sent reject only this call.
      this.post(job);
      this.pendingJobs.set(job.id, job);
      if (this.pendingJobs.size === 1) this.resetTimeout();
    });
  }

  private post({ id, name, args }: Job): void {
    this.worker ??= this.startWorker();
    this.worker.postMessage({ id, name, args } satisfies Job);
  }

  private startWorker(): Worker {
    const worker = new Worker(this.script);
    let reason = new Error("the thread ended");
    worker.on("message", (reply: Reply) => this.finishJob(reply));
    worker.on("error", (error) => {
      reason = error;
    });
    // The error event can arrive before replies that were sent earlier; the exit event can't.
    worker.on("exit", () => this.failRunningJob(reason));
    // Last, since a listener for messages would keep the process alive again.
    worker.unref();
    return worker;
  }

  private finishJob(reply: Reply): void {
    const job = this.pendingJobs.get(reply.id);
    this.pendingJobs.delete(reply.id);
    this.resetTimeout();
    if ("error" in reply) job?.reject(errorOf(reply.error));
    else job?.resolve(reply.result);
  }

  /** Ends the worker, and has a new one do the jobs that were waiting. */
  private failRunningJob(reason: Error): void {
    this.endWorker();
    const [runningJob, ...others] = this.pendingJobs.values();
    if (runningJob) this.pendingJobs.delete(runningJob.id);
    for (const job of others) this.post(job);
    this.resetTimeout();
    runningJob?.reject(reason);
  }

  private endWorker(): void {
    this.worker?.removeAllListeners();
    // Errors of a thread that is being terminated don't matter.
    this.worker?.on("error", () => {});
    void this.worker?.terminate();
    this.worker = null;
  }

  /** Each job gets the full time. The timer also keeps the process alive until every job is done. */
  private resetTimeout(): void {
    clearTimeout(this.timeout);
    if (this.pendingJobs.size === 0) return;
    this.timeout = setTimeout(() => this.failRunningJob(new Error("took too long")), this.timeoutMs);
  }
}

const errorOf = ({ code, message, detail }: Failure) =>
  code === undefined ? new Error(message) : new CodedError(code, message, detail);
