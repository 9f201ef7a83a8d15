import { nowIso } from "../../../core/ids";
import type { WorkerProcess } from "../../../desktop/desktop";
import { codedAiError, TooLongError } from "../aiError";
import {
  type EngineBackend,
  type LlmWorkerReply,
  type LlmWorkerRequest,
  type LoadedModel,
  TOO_LONG,
} from "./engineProtocol";
import { PendingReplies } from "./pendingReplies";

const START_TIMEOUT_MS = 30_000;
const READY = "ready";

export const engineFailure = (detail: string) =>
  codedAiError("unavailable", "local-failed", `The AI engine on this PC stopped: ${detail}`);

export type EngineStateReply = Extract<LlmWorkerReply, { type: "state" }>;

interface Listeners {
  /** A chat model is loading, has loaded or has failed to load. */
  onState(state: EngineStateReply): void;
  onStats(): void;
  onEnd(code: number): void;
}

/** One run of the process that holds the models. Its reported state and pending requests end with it. */
export class EngineProcess {
  loaded: LoadedModel[] = [];
  backend: EngineBackend | null = null;
  /** Its memory, in bytes. */
  rss: number | null = null;
  /** The chat model used last. */
  lastChatModel: { path: string; since: string } | null = null;
  readonly ready: Promise<void>;
  /** Keyed by the model's file. */
  readonly pendingLoads = new PendingReplies();
  /** Keyed by job id. */
  private readonly pendingJobs = new PendingReplies();
  private hasEnded = false;

  constructor(
    private readonly worker: WorkerProcess,
    private readonly listeners: Listeners,
  ) {
    this.ready = this.pendingJobs.wait(READY, {
      ms: START_TIMEOUT_MS,
      error: engineFailure("it did not start"),
    });
    // A process that hangs must not keep the next one from being tried.
    this.ready.catch(() => this.end());
    worker.onMessage((reply) => this.onMessage(reply as LlmWorkerReply));
    worker.onExit((code) => this.onEnd(code));
  }

  get pid(): number | null {
    return this.worker.pid ?? null;
  }

  send(request: LlmWorkerRequest): void {
    this.worker.post(request);
  }

  /** Resolves with the job's result; rejects if the job or the process fails. */
  run<T>(job: Extract<LlmWorkerRequest, { type: "complete" | "embed" }>): Promise<T> {
    this.send(job);
    return this.pendingJobs.wait(job.id);
  }

  chatModel = (path: string): LoadedModel | undefined =>
    this.loaded.find((model) => model.kind === "chat" && model.path === path);

  markUsed(path: string): void {
    if (this.lastChatModel?.path !== path) this.lastChatModel = { path, since: nowIso() };
  }

  end(): void {
    this.worker.kill();
    this.onEnd(0);
  }

  private onEnd(code: number): void {
    if (this.hasEnded) return;
    this.hasEnded = true;
    this.listeners.onEnd(code);
    for (const replies of [this.pendingLoads, this.pendingJobs])
      replies.failAll(engineFailure(`exit code ${code}`));
  }

  private onMessage(reply: LlmWorkerReply): void {
    if (this.hasEnded) return;
    if (reply.type === "ready") this.pendingJobs.resolve(READY);
    else if (reply.type === "error") {
      const { id, message } = reply;
      this.pendingJobs.fail(id, message === TOO_LONG ? new TooLongError() : engineFailure(message));
    } else if (reply.type === "result" || reply.type === "embedded")
      this.pendingJobs.resolve(reply.id, reply);
    else {
      this.loaded = reply.loaded;
      if (reply.type === "state") this.listeners.onState(reply);
      else this.onStats(reply);
    }
  }

  private onStats({ rss, backend }: Extract<LlmWorkerReply, { type: "stats" }>): void {
    this.rss = rss;
    this.backend = backend;
    this.listeners.onStats();
  }
}
