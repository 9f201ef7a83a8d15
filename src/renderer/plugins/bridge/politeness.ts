import { RateLimit } from "../../../common/plugins/rateLimit";

/** For so long a plug-in leaves closed what a person has closed. */
const PAUSE_MS = 30_000;

type Place = "dialog" | "sidebar";

/** When the user closed what: the dialog of a plug-in, or the panel, whichever plug-in it showed. */
const closed = new Map<string, number>();
/** By plug-in: when the user asked it to do something that isn't done yet. */
const asked = new Map<string, number[]>();

/** Toasts, dialogs and panels that nobody asked for: a flood would cover the program and deafen a screen reader. */
const shown = new RateLimit();

const keyOf = (place: Place, pluginId: string) => (place === "dialog" ? pluginId : place);

export function noteClosed(place: Place, pluginId = ""): void {
  closed.set(keyOf(place, pluginId), performance.now());
}

/** The user did something with the plug-in, which may answer by showing something. */
export const noteUse = (pluginId: string): void => shown.renew(pluginId);

/** Counts what a plug-in is about to show. */
export const mayShow = (pluginId: string): boolean => shown.allow(pluginId);

/** While the user waits for a command, its plug-in may put up what it needs for it. */
export async function inAnswerTo<Result>(pluginId: string, command: () => Promise<Result>): Promise<Result> {
  noteUse(pluginId);
  const now = performance.now();
  asked.set(pluginId, [...(asked.get(pluginId) ?? []), now]);
  try {
    return await command();
  } finally {
    asked.set(pluginId, asked.get(pluginId)!.toSpliced(asked.get(pluginId)!.indexOf(now), 1));
  }
}

/** Else a page could cover the window again the moment it was closed. */
export function mayPutUp(place: Place, pluginId: string): boolean {
  const closedAt = closed.get(keyOf(place, pluginId));
  if (closedAt === undefined || performance.now() - closedAt >= PAUSE_MS) return true;
  return (asked.get(pluginId) ?? []).some((askedAt) => askedAt > closedAt);
}
