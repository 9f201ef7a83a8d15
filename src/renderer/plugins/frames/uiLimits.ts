import { RateLimit } from "../../../common/plugins/rateLimit";

/**
 * What a plug-in may show, and when. This window keeps the times itself and takes no frame's word for them.
 */

/** How long a plug-in may respond to a click with something that takes the keyboard or covers the window. */
const RESPONSE_MS = 5000;
/** The second click of a double-click doesn't mean that the user has gone on elsewhere. */
const DOUBLE_CLICK_MS = 500;
/** How long a plug-in must wait before it opens another letter after the user has closed one, unless they click. */
const REOPEN_WAIT_MS = 30_000;

/** The last time that the user clicked in one of a plug-in's pages or ran one of its commands. */
let lastClick: { pluginId: string; at: number } | null = null;
/** When the user last clicked or pressed a key in the program's own page. */
let lastInputAt = Number.NEGATIVE_INFINITY;
/** When the user last closed a letter that each plug-in had opened. */
const letterCloseTimes = new Map<string, number>();

/** Limits toasts, dialogs, panels and letters: a flood would cover the app and swamp a screen reader. */
const popupLimit = new RateLimit();

const isWithin = (ms: number, time = Number.NEGATIVE_INFINITY) => performance.now() - time < ms;

/** Called when the user has clicked in a page of the plug-in or runs one of its commands. */
export function noteClick(pluginId: string, at = performance.now()): void {
  lastClick = { pluginId, at };
  popupLimit.reset(pluginId);
}

/** Called when the user has clicked or pressed a key in the program's own page. */
export function noteInputInPage(at = performance.now()): void {
  lastInputAt = at;
}

export const hasInputInPageSince = (time: number): boolean => lastInputAt > time;

/** Whether a plug-in may respond to a click. It may not once the user is busy elsewhere in the window. */
export function hasRecentClick(pluginId: string): boolean {
  if (lastClick?.pluginId !== pluginId || !isWithin(RESPONSE_MS, lastClick.at)) return false;
  return !hasInputInPageSince(lastClick.at + DOUBLE_CLICK_MS);
}

/** Called when the user closes a dialog or the panel: until the next click, no plug-in may open another. */
export function forgetClicks(): void {
  lastClick = null;
}

/** Counts a plug-in's attempt to show something, and returns whether it is allowed. */
export const countAgainstPopupLimit = (pluginId: string): boolean => popupLimit.tryUse(pluginId);

export function noteLetterClosed(pluginId: string): void {
  letterCloseTimes.set(pluginId, performance.now());
}

/** Keeps letters from coming back as fast as the user closes them. */
export function canOpenLetter(pluginId: string): boolean {
  const closedAt = letterCloseTimes.get(pluginId);
  if (!isWithin(REOPEN_WAIT_MS, closedAt)) return true;
  return lastClick?.pluginId === pluginId && lastClick.at > closedAt!;
}
