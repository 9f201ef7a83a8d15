import { type ChildProcess, spawn } from "node:child_process";
import { closeSync, openSync } from "node:fs";
import { join } from "node:path";
import type {
  EventName,
  RequestArgs,
  RequestGroup,
  RequestMethod,
  RequestResult,
} from "../../src/bridge/contract";
import { CHECKPOINT_THREAD } from "../../test/fixtures/checkpointThread";
import { TestEngine, type TestEngineOptions } from "../../test/fixtures/engine";

type Question =
  { id: number; diskIsFull: boolean } | { id: number; group: string; method: string; args: unknown[] };
type Answer = { id: number; value?: unknown; error?: string };
type Told = Answer | { event: EventName; payload: unknown };

const TICK_MS = 300;

/** Runs in the process that gets killed: starts the engine on a folder and serves the parent's requests. */
export function serveProgram(options: TestEngineOptions, firstSettings: object): void {
  const program = new TestEngine({ ...options, checkpointThread: CHECKPOINT_THREAD });
  const { store, requests, context } = program;
  if (store.listAccounts().length === 0) store.setSettings(firstSettings);
  program.listener = (event, payload) => process.send!({ event, payload } satisfies Told);
  program.engine.startAll();
  // The tick that normally comes every half minute, sped up.
  setInterval(() => context.notifyServices("tick"), TICK_MS);

  const limitStore = (isFull: boolean) => {
    const pages = isFull ? store.db.pragma("page_count", { simple: true }) : 2 ** 30;
    store.db.pragma(`max_page_count = ${pages}`);
  };
  const handlers = requests as unknown as Record<string, Record<string, (...args: unknown[]) => unknown>>;
  const answer = async (question: Question) =>
    "group" in question
      ? handlers[question.group]![question.method]!(...question.args)
      : limitStore(question.diskIsFull);
  process.on("message", async (question: Question) => {
    const { id } = question;
    const reply: Answer = await answer(question).then(
      (value) => ({ id, value }),
      (error) => ({ id, error: String(error) }),
    );
    process.send!(reply);
  });
  process.on("disconnect", () => process.exit());
  process.send!({ id: 0 });
}

/** The process was killed before it answered. */
export class Killed extends Error {}

/** Runs the engine in a separate process that can be killed at any moment. */
export class KillableProgram {
  /** Receives the events that the window would receive. */
  onEvent: (name: EventName, payload: unknown) => void = () => {};
  private readonly process: ChildProcess;
  private readonly waiting = new Map<number, { resolve(value: never): void; reject(error: Error): void }>();
  private questions = 0;
  private readonly started: Promise<void>;
  private readonly ended: Promise<void>;

  /** `script` is a module whose `serve` gets the arguments; what the process prints goes to a file in `folder`. */
  constructor(script: string, folder: string, args: unknown[], env: Record<string, string>) {
    const log = openSync(join(folder, "program.log"), "a");
    const run = "import(process.argv[1]).then(({ serve }) => serve(...JSON.parse(process.argv[2])))";
    this.process = spawn(
      process.execPath,
      ["--enable-source-maps", "-e", run, script, JSON.stringify(args)],
      {
        stdio: ["ignore", log, log, "ipc"],
        serialization: "advanced",
        env: { ...process.env, ...env },
      },
    );
    closeSync(log);
    this.started = new Promise((resolve, reject) => this.waiting.set(0, { resolve, reject }));
    this.started.catch(() => {});
    this.process.on("message", (told: Told) => {
      if ("event" in told) this.onEvent(told.event, told.payload);
      else this.hear(told);
    });
    this.ended = new Promise((resolve) => this.process.once("exit", () => resolve()));
    void this.ended.then(() => {
      for (const { reject } of this.waiting.values()) reject(new Killed());
      this.waiting.clear();
    });
  }

  private hear({ id, value, error }: Answer): void {
    const waiting = this.waiting.get(id);
    this.waiting.delete(id);
    if (error === undefined) waiting?.resolve(value as never);
    else waiting?.reject(new Error(error));
  }

  /** Makes a request as the window does. */
  ask<G extends RequestGroup, M extends RequestMethod<G>>(
    group: G,
    method: M,
    ...args: RequestArgs<G, M>
  ): Promise<RequestResult<G, M>> {
    return this.send({ group, method, args });
  }

  /** Simulates a full disk for the database until it is switched off again. */
  setDiskFull(diskIsFull: boolean): Promise<void> {
    return this.send({ diskIsFull });
  }

  private async send<T>(question: object): Promise<T> {
    await this.started;
    const id = ++this.questions;
    return new Promise((resolve, reject) => {
      if (!this.process.connected) return reject(new Killed());
      this.waiting.set(id, { resolve, reject });
      this.process.send({ id, ...question });
    });
  }

  async kill(): Promise<void> {
    this.process.kill("SIGKILL");
    await this.ended;
  }
}
