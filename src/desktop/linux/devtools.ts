import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping";
import { Emitter } from "../../common/emitter";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Listeners = { [K in keyof Events]: (params: Events[K][0]) => void };

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

interface Call {
  resolve: (result: never) => void;
  reject: (error: Error) => void;
}

/** One page, frame or the browser itself, in the developer tools' protocol. */
export class DevToolsSession {
  /** An error in one listener must not stop later messages from being read. */
  private readonly signals = new Emitter<Listeners>((error, event) =>
    console.error(`[desktop] ${event}:`, error),
  );

  constructor(
    private readonly tools: DevTools,
    readonly id: string | undefined,
  ) {}

  send<K extends keyof Commands>(
    method: K,
    ...params: Commands[K]["paramsType"]
  ): Promise<Commands[K]["returnType"]> {
    return this.tools.call(method, params[0], this.id);
  }

  on<K extends keyof Events>(event: K, listener: Listeners[K]): void {
    this.signals.on(event, listener);
  }

  handle(event: string, params: unknown): void {
    this.signals.emit(event as keyof Events, ...([params] as never));
  }
}

/** The browser's developer tools over a pair of pipes: JSON messages, each terminated by a zero byte. */
export class DevTools {
  readonly browserSession = new DevToolsSession(this, undefined);
  private readonly sessions = new Map<string | undefined, DevToolsSession>([
    [undefined, this.browserSession],
  ]);
  private readonly calls = new Map<number, Call>();
  private lastId = 0;
  private parts: Buffer[] = [];

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    input.on("data", (chunk: Buffer) => this.read(chunk));
    input.on("close", () => this.rejectCalls());
    output.on("error", () => this.rejectCalls());
  }

  session(id: string): DevToolsSession {
    const session = this.sessions.get(id) ?? new DevToolsSession(this, id);
    this.sessions.set(id, session);
    return session;
  }

  call(method: string, params: unknown, sessionId: string | undefined): Promise<never> {
    return new Promise((resolve, reject) => {
      if (!this.output.writable) return reject(new Error("the window is gone"));
      const id = ++this.lastId;
      this.calls.set(id, { resolve, reject });
      this.output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  private read(chunk: Buffer): void {
    let start = 0;
    for (let messageEnd = chunk.indexOf(0); messageEnd >= 0; messageEnd = chunk.indexOf(0, start)) {
      const message = Buffer.concat([...this.parts, chunk.subarray(start, messageEnd)]);
      this.parts = [];
      start = messageEnd + 1;
      this.handleMessage(JSON.parse(message.toString()) as Message);
    }
    if (start < chunk.length) this.parts.push(chunk.subarray(start));
  }

  private handleMessage({ id, sessionId, method, params, result, error }: Message): void {
    if (method) {
      this.sessions.get(sessionId)?.handle(method, params);
      return;
    }
    const call = this.calls.get(id!);
    this.calls.delete(id!);
    if (error) call?.reject(new Error(error.message));
    else call?.resolve(result as never);
  }

  private rejectCalls(): void {
    for (const call of this.calls.values()) call.reject(new Error("the window is gone"));
    this.calls.clear();
  }
}
