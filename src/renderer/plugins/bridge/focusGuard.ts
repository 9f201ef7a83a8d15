import { useStore } from "../../store/store";
import { allFrames, expel, frameOfElement, type PluginFrame } from "./frames";
import { noteUse } from "./politeness";

/**
 * Any frame can take the keyboard, and with it what a person types elsewhere. It belongs in a plug-in's frame only after
 * a press in it or the Tab key, or when the page gives it back, such as after a dialog; otherwise it goes back, and the
 * third time the frame goes. What a frame catches until then, its scripts don't see.
 */

const THEFTS = 3;
const LOOK_EVERY_MS = 50;
/** So long after a press or the Tab key a frame may have the keyboard. */
const ENTER_MS = 500;
/** A press becomes known a moment after the frame has the keyboard. */
const PRESS_KNOWN_MS = 150;

const ports = new WeakMap<PluginFrame, MessagePort>();
const thefts = new WeakMap<PluginFrame, number>();

/** The frame that a person went into, until they come back to the page. */
let entered: PluginFrame | null = null;
/** Those that a person was in when the page took the keyboard, and that haven't had it since, not even by theft. */
const left = new WeakSet<PluginFrame>();
/** The one among them that the page gives the keyboard back to. */
let invited: PluginFrame | null = null;
let pressed: { frame: PluginFrame; at: number } | null = null;
let tabbedAt = Number.NEGATIVE_INFINITY;
/** One that has the keyboard, perhaps by a press that isn't known yet. */
let suspect: { frame: PluginFrame; since: number } | null = null;
/** Where the person was before. */
let place: HTMLElement | null = null;
let timer: ReturnType<typeof setInterval> | undefined;

/** Whether this is the port of the guard in the frame. It's the first one: no script of the plug-in had run then. */
export function hearGuard(frame: PluginFrame, port: MessagePort): boolean {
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
 * Whatever gives the focus back, such as a dialog that closes, calls this. The frame then takes the keyboard by itself:
 * from one that the page puts it in, others could steal it without a sign.
 */
function invite(frame: PluginFrame): void {
  if (left.delete(frame)) {
    invited = frame;
    ports.get(frame)?.postMessage("returned");
  } else if (mayEnter(frame, performance.now())) {
    // The Tab key leads on from the end of a dialog to its beginning.
    HTMLElement.prototype.focus.call(frame.element);
  }
  // Else the page has found it during a theft.
}

function press(frame: PluginFrame): void {
  pressed = { frame, at: performance.now() };
  // Perhaps it was taken for a thief because the press became known too late.
  thefts.delete(frame);
  // Menus of the page close on a press outside them, and one in a frame doesn't reach the page by itself.
  frame.element.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  frame.element.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
}

export function watchKeyboard(): void {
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
  // A frame that takes the keyboard from another tells nobody.
  addEventListener("blur", () => {
    const frame = frameOfElement(document.activeElement);
    if (frame) left.delete(frame);
    clearInterval(timer);
    timer = setInterval(look, LOOK_EVERY_MS);
    // During the event, the browser would still give the keyboard away after it was taken back.
    setTimeout(look);
  });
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

/** Frames that show mail have no scripts of their own: a Tab in them is seen from here. */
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
  // Behind the app lock there is nothing to be typed but the PIN.
  if (count >= THEFTS || useStore.getState().locked) expel(frame, "focus");
  else frame.element.blur();
  window.focus();
  const before = place;
  // The browser is still taking the keyboard from the thief, and would take it from another frame, too.
  if (frameOfElement(before)) setTimeout(() => before?.focus(), LOOK_EVERY_MS);
  else before?.focus({ preventScroll: true });
}
