import { useStore } from "../../store/store";
import { allFrames, expel, frameOfElement, type PluginFrame } from "./frames";
import { noteUse } from "./politeness";

/**
 * Any frame can take the focus, and with it the keys that the user types elsewhere. A plug-in's frame may
 * have it only after a click in the frame or the Tab key, or when the page gives it back, such as after a
 * dialog. Otherwise the focus is taken back, and the third time the frame is removed. The frame's scripts
 * don't see the keys that it catches in the meantime.
 */

const THEFTS = 3;
const LOOK_EVERY_MS = 50;
/** How long after a click or the Tab key a frame may take the focus. */
const ENTER_MS = 500;
/** A click is reported a moment after the frame gets the focus. */
const PRESS_KNOWN_MS = 150;
/** How long the focus may take to get back to where it was stolen from. */
const RETURN_MS = 500;

const ports = new WeakMap<PluginFrame, MessagePort>();
const thefts = new WeakMap<PluginFrame, number>();

/** The frame that the user has entered, until the focus returns to the page. */
let entered: PluginFrame | null = null;
/** Frames that the user was in when the page took the focus, and that haven't had it since, even by theft. */
const left = new WeakSet<PluginFrame>();
/** The frame in `left` that the page is giving the focus back to. */
let invited: PluginFrame | null = null;
let pressed: { frame: PluginFrame; at: number } | null = null;
let tabbedAt = Number.NEGATIVE_INFINITY;
let takenBackAt = Number.NEGATIVE_INFINITY;
/** A frame that has the focus, perhaps from a click that hasn't been reported yet. */
let suspect: { frame: PluginFrame; since: number } | null = null;
/** The element that had the focus before. */
let place: HTMLElement | null = null;
let timer: ReturnType<typeof setInterval> | undefined;

/**
 * Connects the frame's guard, and returns whether this was its port. The guard's port is always the first,
 * since it is sent before any of the plug-in's scripts run.
 */
export function connectGuard(frame: PluginFrame, port: MessagePort): boolean {
  if (ports.has(frame)) return false;
  ports.set(frame, port);
  frame.element.focus = () => invite(frame);
  port.onmessage = ({ data }) => {
    noteUse(frame.pluginId);
    if (data === "tab") tabbedAt = performance.now();
    if (data === "press") press(frame);
    if (data === "escape" && frame.surface === "dialog") {
      frame.element.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
    }
  };
  return true;
}

/**
 * Called by any code that gives the focus back, such as a closing dialog. The frame then takes the focus
 * itself: if the page focused it, other frames could steal the focus from it undetected.
 */
function invite(frame: PluginFrame): void {
  if (left.delete(frame)) {
    invited = frame;
    ports.get(frame)?.postMessage("returned");
  } else if (mayEnter(frame, performance.now())) {
    // Tab wraps around from the end of a dialog to its beginning.
    HTMLElement.prototype.focus.call(frame.element);
  }
  // Otherwise the page remembered this frame while it had stolen the focus, so ignore the call.
}

function press(frame: PluginFrame): void {
  pressed = { frame, at: performance.now() };
  // The frame may have been counted as a thief because the click was reported too late.
  thefts.delete(frame);
  // The page's menus close on a click outside them, but clicks in a frame don't reach the page.
  frame.element.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  frame.element.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
}

export function watchKeyboard(): void {
  addEventListener("keydown", dropStrayKey, true);
  addEventListener("keydown", noteTab, true);
  addEventListener("pointerdown", ({ isTrusted }) => isTrusted && (pressed = null), true);
  addEventListener("focusin", ({ target }) => {
    if (frameOfElement(target as Element)) return;
    if (invited) ports.get(invited)?.postMessage("left");
    invited = null;
    place = target as HTMLElement;
    tabbedAt = Number.NEGATIVE_INFINITY;
  });
  addEventListener("focus", () => {
    if (entered) left.add(entered);
    entered = null;
    for (const frame of allFrames()) ports.get(frame)?.postMessage("left");
    clearInterval(timer);
  });
  // No event fires when one frame takes the focus from another, so poll.
  addEventListener("blur", () => {
    const frame = frameOfElement(document.activeElement);
    if (frame) left.delete(frame);
    clearInterval(timer);
    timer = setInterval(look, LOOK_EVERY_MS);
    // If the focus were taken back during the event, the browser would still give it to the frame afterwards.
    setTimeout(look);
  });
}

/** While the focus moves to or from a frame, a key meant for a text field can reach the page and act as a shortcut. */
function dropStrayKey(event: KeyboardEvent): void {
  const isMoving = frameOfElement(document.activeElement) || performance.now() - takenBackAt < RETURN_MS;
  if (!isMoving || event.target !== document.body) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

function noteTab({ key }: KeyboardEvent): void {
  if (key === "Tab") tabbedAt = performance.now();
}

function look(): void {
  const focused = document.activeElement;
  const frame = frameOfElement(focused);
  if (!frame) lookIntoMail(focused);
  if (!frame || frame === entered) return;
  const now = performance.now();
  if (mayEnter(frame, now)) {
    enter(frame);
    return;
  }
  if (suspect?.frame !== frame) suspect = { frame, since: now };
  const mayBePress = frame.element.matches(":hover") && now - suspect.since < PRESS_KNOWN_MS;
  if (!mayBePress) takeBack(frame);
}

function enter(frame: PluginFrame): void {
  entered = frame;
  invited = null;
  ports.get(frame)?.postMessage("entered");
  place = frame.element;
  suspect = null;
}

/** Mail frames run no scripts, so the Tab key in them is watched from here. */
function lookIntoMail(focused: Element | null): void {
  const mail = focused instanceof HTMLIFrameElement ? focused.contentDocument : null;
  if (!mail) return;
  mail.addEventListener("keydown", noteTab, true);
  place = focused as HTMLElement;
}

function mayEnter(frame: PluginFrame, now: number): boolean {
  if (frame.surface === "background") return false;
  const isPressed = pressed?.frame === frame && now - pressed.at < ENTER_MS;
  return frame === invited || isPressed || now - tabbedAt < ENTER_MS;
}

function takeBack(frame: PluginFrame): void {
  const count = (thefts.get(frame) ?? 0) + 1;
  thefts.set(frame, count);
  suspect = null;
  takenBackAt = performance.now();
  // While the app is locked, the only thing to type is the PIN, so one theft is enough.
  if (count >= THEFTS || useStore.getState().locked) expel(frame, "focus");
  else frame.element.blur();
  window.focus();
  const before = place;
  // The browser is still taking the focus from the thief, and would take it from another frame too.
  if (frameOfElement(before)) setTimeout(() => before?.focus(), LOOK_EVERY_MS);
  else before?.focus({ preventScroll: true });
}
