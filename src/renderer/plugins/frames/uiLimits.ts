import { RateLimit } from "../../../common/plugins/rateLimit";

/** How long a plug-in must wait before reopening something that the user closed. */
const REOPEN_WAIT_MS = 30_000;

type Place = "dialog" | "sidebar";

/** When the user last closed each plug-in's dialog, and the sidebar (whichever plug-in it showed). */
const closeTimes = new Map<string, number>();
/** For each plug-in, the start times of the user's commands that are still running. */
const runningCommands = new Map<string, number[]>();

/** Limits unrequested toasts, dialogs and panels: a flood would cover the app and swamp a screen reader. */
const popupLimit = new RateLimit();

const keyOf = (place: Place, pluginId: string) => (place === "dialog" ? pluginId : place);

export function noteClosedByUser(place: Place, pluginId = ""): void {
  closeTimes.set(keyOf(place, pluginId), performance.now());
}

/** Called when the user uses the plug-in, since it may respond by showing something. */
export const resetPopupLimit = (pluginId: string): void => popupLimit.reset(pluginId);

/** Counts a plug-in's attempt to show something, and returns whether it is allowed. */
export const countAgainstPopupLimit = (pluginId: string): boolean => popupLimit.tryUse(pluginId);

/**
 * Runs a command that the user chose. While it runs, its plug-in may open again what the user had closed before the
 * command.
 */
export async function allowPopupsDuring<Result>(
  pluginId: string,
  command: () => Promise<Result>,
): Promise<Result> {
  resetPopupLimit(pluginId);
  const now = performance.now();
  runningCommands.set(pluginId, [...(runningCommands.get(pluginId) ?? []), now]);
  try {
    return await command();
  } finally {
    runningCommands.set(
      pluginId,
      runningCommands.get(pluginId)!.toSpliced(runningCommands.get(pluginId)!.indexOf(now), 1),
    );
  }
}

/** Keeps a plug-in from covering the window again right after the user has closed its page. */
export function mayOpenAgain(place: Place, pluginId: string): boolean {
  const closedAt = closeTimes.get(keyOf(place, pluginId));
  if (closedAt === undefined || performance.now() - closedAt >= REOPEN_WAIT_MS) return true;
  return (runningCommands.get(pluginId) ?? []).some((askedAt) => askedAt > closedAt);
}
