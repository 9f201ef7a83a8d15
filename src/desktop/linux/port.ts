import type { PagePort, Unsubscribe } from "../desktop";
import type { DevToolsSession } from "./devtools";
import { PAGE_ORIGIN, type PageServer } from "./pageServer";

/**
 * Carries texts between the core and the page's own script context. Frames inside the page have their own contexts,
 * and calls from those are dropped.
 */
export class DevToolsPort implements PagePort {
  private session: DevToolsSession | null = null;
  private context: number | null = null;
  private readonly listeners = new Set<(text: string) => void>();
  /** Texts that arrived before there was a listener: the page can load before the core's services are ready. */
  private undelivered: string[] = [];
  /** Called whenever the page or the core has said something. */
  onTraffic = () => {};
  private readonly bindings = new Map<string, (text: string) => void>([
    ["nuveloSend", (text) => this.deliver(text)],
  ]);

  constructor(private readonly pageServer: PageServer) {}

  /** Whether our page is in the window now. */
  get isConnected(): boolean {
    return this.context !== null;
  }

  /** Listens for texts that the page sends through another binding. */
  addBinding(name: string, listener: (text: string) => void): void {
    this.bindings.set(name, listener);
  }

  /** Attaches the port to a window's page, before that page is loaded. */
  async open(session: DevToolsSession, mainFrame: string): Promise<void> {
    this.session = session;
    this.context = null;
    session.on("Runtime.executionContextCreated", ({ context }) => {
      const { frameId, isDefault } = context.auxData as { frameId: string; isDefault: boolean };
      const isPage = isDefault && frameId === mainFrame && context.origin === PAGE_ORIGIN;
      // Another server may be answering under our address: that is not our page.
      const isOurs = this.pageServer.isReached || this.pageServer.isBypassed;
      if (isPage && isOurs) this.context = context.id;
    });
    session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
      if (executionContextId === this.context) this.context = null;
    });
    session.on("Runtime.executionContextsCleared", () => {
      this.context = null;
    });
    session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      if (executionContextId !== this.context) return;
      this.onTraffic();
      this.bindings.get(name)?.(payload);
    });
    const names = [...this.bindings.keys()];
    await Promise.all([
      session.send("Runtime.enable"),
      // Otherwise the page's first error makes the browser parse all scripts again, for the line numbers.
      session.send("Runtime.setMaxCallStackSizeToCapture", { size: 0 }),
      ...names.map((name) => session.send("Runtime.addBinding", { name })),
    ]);
  }

  onText(listener: (text: string) => void): Unsubscribe {
    this.listeners.add(listener);
    for (const text of this.undelivered.splice(0)) listener(text);
    return () => this.listeners.delete(listener);
  }

  private deliver(text: string): void {
    if (this.listeners.size === 0) this.undelivered.push(text);
    for (const listener of this.listeners) listener(text);
  }

  async send(texts: readonly string[]): Promise<void> {
    await this.call("function (...texts) { nuveloReceive(texts) }", texts);
  }

  async pathOfFile(fileNumber: number): Promise<string> {
    const file = await this.call("function (held) { return nuveloHeldFile(held) }", [fileNumber]);
    if (!file.objectId) return "";
    const { path } = await this.session!.send("DOM.getFileInfo", { objectId: file.objectId });
    await this.session!.send("Runtime.releaseObject", { objectId: file.objectId });
    return path;
  }

  offerFile(content: Uint8Array): string {
    return this.pageServer.serveOnce({
      status: 200,
      headers: { "cache-control": "no-store" },
      body: content,
    });
  }

  /** Calls a function in the page. */
  async call(functionDeclaration: string, values: readonly unknown[]) {
    if (!this.session || this.context === null) throw new Error("no page is loaded");
    this.onTraffic();
    const { result, exceptionDetails } = await this.session.send("Runtime.callFunctionOn", {
      functionDeclaration,
      executionContextId: this.context,
      arguments: values.map((value) => ({ value })),
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result;
  }
}
