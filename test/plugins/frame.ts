import { webcrypto } from "node:crypto";
import { readFileSync } from "node:fs";
import { createContext, runInContext } from "node:vm";
import type { Handlers } from "../../src/bridge/contract";
import type { FrameContext, PluginSurface, RendererOp } from "../../src/common/plugins/messages";

export const SDK = readFileSync("packages/plugin-sdk/nuvelo.js", "utf8");

type PluginRequests = Pick<Handlers["plugins"], "welcome" | "rpc" | "hookResult">;

/** What the window adds to a frame's request. */
export type Looking = Omit<FrameContext, "surface">;

/**
 * A plug-in's page with the real SDK script, but without a browser: its messages go to the host the way the
 * window passes them on.
 */
export class TestFrame {
  ready = false;
  /** The operations that the window was asked to perform. */
  readonly operations: RendererOp[] = [];
  /** Performs an operation and returns its result. */
  perform: (operation: RendererOp) => unknown = () => null;
  private readonly listeners: Record<string, ((event: object) => void)[]> = {};
  private readonly parent = { postMessage() {} };
  private readonly page: object;

  constructor(
    private readonly host: PluginRequests,
    readonly pluginId: string,
    readonly surface: PluginSurface,
    private readonly looking: Looking,
    script = "",
  ) {
    const toHost = { postMessage: (message: object) => void this.hear(structuredClone(message)) };
    const globals = {
      parent: this.parent,
      MessageChannel: class {
        port1 = toHost;
      },
      document: { readyState: "complete", documentElement: { dataset: {} } },
      addEventListener: (name: string, listener: (event: object) => void) => {
        this.listeners[name] = [...(this.listeners[name] ?? []), listener];
      },
      crypto: webcrypto,
      console,
      setTimeout,
      btoa,
      atob,
      TextEncoder,
      TextDecoder,
      Blob,
    };
    this.page = createContext(Object.assign(globals, { window: globals }));
    runInContext(SDK, this.page);
    runInContext(script, this.page);
  }

  /** Runs a script in the page and returns its result. */
  run<T = unknown>(script: string): Promise<T> {
    return runInContext(`(async () => (${script}))()`, this.page);
  }

  /** A message from the window. */
  post(message: unknown): void {
    const data = structuredClone(message) as { payload?: { raw?: unknown } };
    const raw = data.payload?.raw;
    if (raw instanceof Uint8Array) data.payload!.raw = new Blob([raw]);
    for (const listener of this.listeners.message ?? []) listener({ source: this.parent, data });
  }

  private async hear(message: { type?: string }): Promise<void> {
    const { host, pluginId, surface } = this;
    if (message.type === "hello") {
      const welcome = await host.welcome(pluginId, surface);
      if (!welcome) return;
      this.ready = true;
      this.post(welcome);
    } else if (message.type === "request") {
      const { response, rendererOp } = await host.rpc(pluginId, message, { surface, ...this.looking });
      if (rendererOp) this.operations.push(rendererOp);
      this.post(rendererOp ? { ...response, result: this.perform(rendererOp) } : response);
    } else if (message.type === "hookResult") {
      const { result } = message as { result?: { raw?: unknown } };
      if (result?.raw instanceof Blob) result.raw = new Uint8Array(await result.raw.arrayBuffer());
      await host.hookResult(pluginId, message);
    }
  }
}
