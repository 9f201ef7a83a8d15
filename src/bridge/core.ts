import { CodedError } from "../common/codedError";
import { ChunkReader } from "../common/wire/decode";
import type { Base64Codec } from "../common/wire/format";
import { ChunkSender } from "../common/wire/sender";
import type { PagePort } from "../desktop/desktop";
import { type StreamName, streamForChannel, streamFromPrefix, withStreamPrefix } from "./channels";
import type { Emit, SomeHandlers } from "./contract";

const base64: Base64Codec = {
  encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString("base64"),
  decode: (text) => Buffer.from(text, "base64"),
};

interface Request {
  id: number;
  /** Missing when the page only wants to know that the core has read everything before. */
  channel?: string;
  args?: unknown[];
  /** Set when the page asks for the path of a file, which it holds under this number. */
  file?: number;
}

interface Stream {
  sender: ChunkSender;
  reader: ChunkReader;
}

type Handler = (...args: unknown[]) => unknown;

export interface BridgeServer {
  emit: Emit;
  stop(): void;
}

/** Runs the page's requests and sends events to it. `gate` is called before each handler and can refuse by throwing. */
export function serveBridge(
  port: PagePort,
  handlers: SomeHandlers,
  gate: (channel: string) => void,
): BridgeServer {
  const table = new Map<string, Handler>();
  for (const [group, methods] of Object.entries(handlers)) {
    for (const [method, handler] of Object.entries(methods))
      table.set(`${group}:${method}`, handler as Handler);
  }
  let page: Record<StreamName, Stream> | null = null;

  // A newly loaded page first sends an empty text. The previous page's requests are then dropped.
  const stopListening = port.onText((text) => {
    if (text === "") {
      page = {
        user: openStream("user"),
        files: openStream("files"),
        plugins: openStream("plugins"),
      };
      return;
    }
    page?.[streamFromPrefix(text)].reader.receive(text.slice(1));
  });

  function openStream(name: StreamName): Stream {
    const sender = new ChunkSender(base64, (chunks) => port.send(withStreamPrefix(name, chunks)));
    const isOpen = () => page?.[name].sender === sender;
    const reader = new ChunkReader(
      base64,
      async (request) => {
        const reply = await handleRequest(request as Request);
        if (isOpen()) sender.send(reply);
      },
      (error, request) => {
        console.error("[bridge] the page sent something that can't be read:", error);
        sender.send({ id: (request as Request | undefined)?.id, error: String(error) });
      },
    );
    return { sender, reader };
  }

  async function handleRequest(request: Request): Promise<object> {
    try {
      const result = (await run(request)) ?? null;
      const isFile = result instanceof Uint8Array && result.length > 0;
      return isFile && port.offerFile
        ? { id: request.id, fileAddress: port.offerFile(result) }
        : { id: request.id, result };
    } catch (error) {
      const { name, message } = error instanceof Error ? error : new Error(String(error));
      const coded = error instanceof CodedError ? { code: error.code, detail: error.detail } : {};
      return { id: request.id, error: `${name}: ${message}`, ...coded };
    }
  }

  function run({ channel, args, file }: Request): unknown {
    if (file !== undefined) return port.pathOfFile(file);
    if (channel === undefined) return null;
    gate(channel);
    const handler = table.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return handler(...(args ?? []));
  }

  return {
    emit: (event, payload) => page?.[streamForChannel(event)].sender.send({ event, payload }),
    stop: () => {
      stopListening();
      page = null;
    },
  };
}
