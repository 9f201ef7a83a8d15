import type { Drawn } from "../../common/records/drawing";
import { mark, markUntilPainted, painted } from "./drawing";

/** After these the browser may apply styles or paint content that it hasn't touched before. */
const CHANGES = ["pointerover", "pointerdown", "focusin", "toggle", "load"];

/** Keeps a mail's frame in the note for as long as it is on screen. Returns how to stop. */
export function markFrame(doc: Document, drawn: Drawn): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  const changed = () => markUntilPainted(drawn);
  for (const type of CHANGES) doc.addEventListener(type, changed, { capture: true, signal });
  window.addEventListener("resize", changed, { signal });
  changed();

  const unmarkShown = mark("shown", drawn);
  const unmarkAnimated = mark("changing", drawn);
  void Promise.allSettled(doc.getAnimations().map(({ finished }) => finished)).then(unmarkAnimated);
  return () => {
    listening.abort();
    unmarkShown();
    unmarkAnimated();
  };
}

/** A plug-in's page loads and draws in its own time. */
const PLUGIN_START_MS = 2000;

export function markPluginFrame(pluginId: string): () => void {
  const drawn = { kind: "pluginFrame", id: pluginId } as const;
  const unmarkStart = mark("changing", drawn);
  setTimeout(() => painted().then(unmarkStart), PLUGIN_START_MS);
  return mark("shown", drawn);
}
