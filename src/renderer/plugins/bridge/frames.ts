import type { FrameOffence, PluginSurface } from "../../../common/plugins/messages";

/** A plug-in's page in the window. What it is, is known from here and never from what it says. */
export interface PluginFrame {
  element: HTMLIFrameElement;
  pluginId: string;
  surface: PluginSurface;
  /** It has been welcomed, and so hears of events and hooks. */
  ready: boolean;
  /** It has asked to be welcomed. */
  saidHello: boolean;
  /** Ids of the hooks that it has still to answer. */
  questions: Set<string>;
  /** The thread that reads what it says, from its first word on. */
  reader: Worker | null;
  /** Takes it out of the window at once. */
  remove: () => void;
}

const frames = new Set<PluginFrame>();

/** The answer forgets it. */
export function registerFrame(
  frame: Pick<PluginFrame, "element" | "pluginId" | "surface" | "remove">,
): () => void {
  const unheard = { ready: false, saidHello: false, questions: new Set<string>(), reader: null };
  const registered: PluginFrame = { ...frame, ...unheard };
  frames.add(registered);
  return () => forget(registered);
}

function forget(frame: PluginFrame): void {
  frames.delete(frame);
  frame.reader?.terminate();
}

export const allFrames = (): PluginFrame[] => [...frames];

/** In the order in which they came. */
export const framesOf = (pluginId: string): PluginFrame[] =>
  [...frames].filter((frame) => frame.pluginId === pluginId);

export const waitingFrames = (): PluginFrame[] =>
  [...frames].filter(({ saidHello, ready }) => saidHello && !ready);

export const frameOfElement = (element: Element | null): PluginFrame | undefined =>
  [...frames].find((frame) => frame.element === element);

/** The frame that a message comes from, or that holds the frame it comes from. */
export function frameAround(source: MessageEventSource | null): PluginFrame | undefined {
  let from = source as Window | null;
  while (from && from !== from.parent) {
    const found = [...frames].find(({ element }) => element.contentWindow === from);
    if (found) return found;
    from = from.parent;
  }
  return undefined;
}

/** Any origin may read it: a page in a sandbox has none that could be named. */
export function post({ element }: PluginFrame, message: unknown): void {
  element.contentWindow?.postMessage(message, "*");
}

/** For a frame that makes the window unusable. The core switches the plug-in off, unless it signs letters. */
export function expel(frame: PluginFrame, offence: FrameOffence): void {
  frame.remove();
  forget(frame);
  const report = () => mail.plugins.frameRemoved(frame.pluginId, offence);
  report().catch(() => {
    // While the program is locked, the core hears of no plug-in.
    const stop = mail.on("lock:changed", ({ locked }) => {
      if (locked) return;
      stop();
      report().catch(() => {});
    });
  });
}
