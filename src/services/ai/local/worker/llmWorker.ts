import { SerialQueue } from "../../../../common/serialQueue";
import type { LlmWorkerReply, LlmWorkerRequest, ModelLoad } from "../engineProtocol";
import { complete } from "./complete";
import { type LoadedChat, Models } from "./models";

/**
 * The process that runs the models, so that their memory use and crashes don't affect the program. It runs
 * one job at a time and stores nothing on disk.
 */

const models = new Models((path) => announce("loading", path));
const aborts = new Map<string, AbortController>();
const queue = new SerialQueue();

const send = (reply: LlmWorkerReply) => void process.send?.(reply);

const errorText = (error: unknown) => (error instanceof Error && error.message) || String(error);

function announce(state: "loading" | "running" | "error", path: string, error?: string): void {
  const backend = state === "running" ? models.backend : null;
  send({ type: "state", state, path, backend, loaded: models.list(), ...(error !== undefined && { error }) });
}

async function load(request: ModelLoad): Promise<LoadedChat> {
  const { modelPath } = request;
  try {
    const chat = await models.loadChat(request);
    announce("running", modelPath);
    return chat;
  } catch (error) {
    announce("error", modelPath, errorText(error));
    throw error;
  }
}

/** Runs a job and sends its result or its error. */
async function answer(id: string, job: () => Promise<LlmWorkerReply>): Promise<void> {
  send(await job().catch((error): LlmWorkerReply => ({ type: "error", id, message: errorText(error) })));
}

const handlers: {
  [T in LlmWorkerRequest["type"]]: (request: Extract<LlmWorkerRequest, { type: T }>) => void;
} = {
  // A failure has already been reported.
  load: (request) => queue.run(() => load(request).catch(() => {})),
  complete: (request) => {
    const { id } = request;
    const abort = new AbortController();
    aborts.set(id, abort);
    void queue.run(async () => {
      await answer(id, async () => {
        abort.signal.throwIfAborted();
        return { type: "result", id, ...(await complete(await load(request), request, abort.signal)) };
      });
      aborts.delete(id);
    });
  },
  embed: (request) => {
    const { id } = request;
    void queue.run(() =>
      answer(id, async () => ({ type: "embedded", id, ...(await models.embed(request)) })),
    );
  },
  abort: ({ id }) => aborts.get(id)?.abort(new Error("cancelled")),
  stats: () => {
    const { backend } = models;
    send({ type: "stats", rss: process.memoryUsage.rss(), backend, loaded: models.list() });
  },
};

process.on("message", (request: LlmWorkerRequest) => handlers[request.type]?.(request as never));

// The program has exited, perhaps without warning. A busy model would delay a graceful exit.
process.on("disconnect", () => process.kill(process.pid, "SIGKILL"));

send({ type: "ready" });
