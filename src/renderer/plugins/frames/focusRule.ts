import type { RegisteredFrame } from "./frames";

/** How long after a click or the Tab key a frame may take the focus. */
const FOCUS_GRACE_MS = 500;

/** What lets a plug-in's frame have the focus. */
export interface FocusReasons {
  /** The user's last click, if it was in a frame. */
  lastPress: { frame: RegisteredFrame; at: number } | null;
  /** When the Tab key was last pressed, unless it moved the focus within the page. */
  lastTabAt: number;
  /** The frame that the page is giving the focus back to, such as after a dialog. */
  returningTo: RegisteredFrame | null;
}

/** Whether a frame may take the focus, and with it the keys that the user types. */
export function mayTakeFocus(
  frame: RegisteredFrame,
  now: number,
  { lastPress, lastTabAt, returningTo }: FocusReasons,
): boolean {
  if (frame.surface === "background") return false;
  const isPressed = lastPress?.frame === frame && now - lastPress.at < FOCUS_GRACE_MS;
  return isPressed || now - lastTabAt < FOCUS_GRACE_MS || frame === returningTo;
}
