import { useStore } from "../../store/store";
import { type FocusReasons, mayTakeFocus } from "./focusRule";
import { allFrames, frameOfElement, type RegisteredFrame, removeMisbehavingFrame } from "./frames";
import { noteAction } from "./pagePlaces";
import { hasInputInPageSince, noteClick, noteInputInPage } from "./uiLimits";

/**
 * Any frame can take the focus, and with it the keys that the user types elsewhere. The guard notes what the
 * user does, and checks several times a second whether a plug-in's frame has the focus without a reason
 * (`focusRule.ts`). Then the focus is taken back, and the third time the frame is removed. The frame's scripts
 * don't see the keys that it catches in the meantime.
 */

const THEFTS_MAX = 3;
const POLL_MS = 50;
/** A click is reported a moment after the frame gets the focus. */
const CLICK_REPORT_MS = 150;
/** How long the focus may take to get back to where it was stolen from. */
const RECLAIM_MS = 500;
/** A frame that reports the user's action later than this was hanging. */
const LATE_MS = 1000;

/** What the guard in a frame (`frame.js`) has seen the user do there. */
interface FrameReport {
  action: "press" | "click" | "tab" | "escape" | "wheel";
  /** How long ago that was, in milliseconds. */
  age: number;
}

interface FrameGuard {
  /** Reports the user's actions in the frame, and tells it whether the user is in it. Null until it arrives. */
  port: MessagePort | null;
  thefts: number;
  /** The user was in the frame when the page took the focus, and it hasn't had the focus since, even by theft. */
  canReturn: boolean;
}
const guards = new WeakMap<RegisteredFrame, FrameGuard>();

const reasons: FocusReasons = { lastPress: null, lastTabAt: Number.NEGATIVE_INFINITY, returningTo: null };

/** The frame that the user has entered, until the focus returns to the page. */
let activeFrame: RegisteredFrame | null = null;
/** The element or frame that the user was in last. After a theft, the focus goes back there. */
let lastFocused: HTMLElement | null = null;
/** A frame that has the focus for no known reason, perhaps from a click that hasn't been reported yet. */
let unexplainedFocus: { frame: RegisteredFrame; since: number } | null = null;
let reclaimedAt = Number.NEGATIVE_INFINITY;
let polling: ReturnType<typeof setInterval> | undefined;

function guardOf(frame: RegisteredFrame): FrameGuard {
  const guard = guards.get(frame) ?? { port: null, thefts: 0, canReturn: false };
  guards.set(frame, guard);
  return guard;
}

const notifyFrame = (frame: RegisteredFrame, change: "entered" | "left" | "returned") =>
  guardOf(frame).port?.postMessage(change);

/**
 * Connects the frame's guard, and returns whether this was its port. The guard's port is always the first,
 * since it is sent before any of the plug-in's scripts run.
 */
export function tryConnectGuard(frame: RegisteredFrame, port: MessagePort): boolean {
  const guard = guardOf(frame);
  if (guard.port) return false;
  guard.port = port;
  frame.element.focus = () => returnFocus(frame);
  port.onmessage = ({ data: { action, age } }: MessageEvent<FrameReport>) => {
    const at = performance.now() - age;
    // The page was hanging, and the user has gone on elsewhere.
    if (age > LATE_MS && hasInputInPageSince(at)) return;
    if (action === "click") noteClick(frame.pluginId, at);
    if (action === "tab") reasons.lastTabAt = performance.now();
    // What the page can't scroll itself scrolls the window around it.
    if (action === "wheel") noteAction();
    if (action === "press") onFramePress(frame);
    if (action === "escape" && frame.surface === "dialog") {
      frame.element.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
    }
  };
  return true;
}

function onFramePress(frame: RegisteredFrame): void {
  reasons.lastPress = { frame, at: performance.now() };
  // The frame may have been counted as a thief because the click was reported too late.
  guardOf(frame).thefts = 0;
  // The page's menus close on a click outside them, but clicks in a frame don't reach the page.
  frame.element.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  frame.element.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
}

export function startFocusGuard(): void {
  addEventListener("keydown", noteInput, true);
  addEventListener("pointerdown", noteInput, true);
  addEventListener("keydown", dropStrayKey, true);
  addEventListener("keydown", noteTab, true);
  addEventListener("pointerdown", ({ isTrusted }) => isTrusted && (reasons.lastPress = null), true);
  addEventListener("focusin", onFocusInPage);
  addEventListener("focus", onFocusBackInPage);
  addEventListener("blur", onFocusLeftPage);
}

function noteInput(event: Event): void {
  // The key that ran a plug-in's command may still be held.
  const isRepeated = event instanceof KeyboardEvent && event.repeat;
  if (event.isTrusted && !isRepeated) noteInputInPage(event.timeStamp);
}

/** While the focus moves to or from a frame, a key meant for a text field can reach the page and act as a shortcut. */
function dropStrayKey(event: KeyboardEvent): void {
  const isMoving = frameOfElement(document.activeElement) || performance.now() - reclaimedAt < RECLAIM_MS;
  if (!isMoving || event.target !== document.body) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

function noteTab(event: KeyboardEvent): void {
  if (event.key !== "Tab") return;
  reasons.lastTabAt = performance.now();
  // In a letter it can indent a list, for example. Then the focus stays, and no frame may take it.
  setTimeout(() => event.defaultPrevented && (reasons.lastTabAt = Number.NEGATIVE_INFINITY));
}

function onFocusInPage({ target }: FocusEvent): void {
  if (frameOfElement(target as Element)) return;
  if (reasons.returningTo) notifyFrame(reasons.returningTo, "left");
  reasons.returningTo = null;
  reasons.lastTabAt = Number.NEGATIVE_INFINITY;
  lastFocused = target as HTMLElement;
}

function onFocusBackInPage(): void {
  clearInterval(polling);
  if (activeFrame) guardOf(activeFrame).canReturn = true;
  activeFrame = null;
  for (const frame of allFrames()) notifyFrame(frame, "left");
}

function onFocusLeftPage(): void {
  const frame = frameOfElement(document.activeElement);
  if (frame) guardOf(frame).canReturn = false;
  // No event fires when one frame takes the focus from another, so poll.
  clearInterval(polling);
  polling = setInterval(checkFocus, POLL_MS);
  // If the focus were taken back during the event, the browser would still give it to the frame afterwards.
  setTimeout(checkFocus);
}

function checkFocus(): void {
  const focused = document.activeElement;
  const frame = frameOfElement(focused);
  if (!frame) watchTabInMail(focused);
  if (!frame || frame === activeFrame) return;
  if (mayTakeFocus(frame, performance.now(), reasons)) acceptFocus(frame);
  else reclaimUnlessClicked(frame);
}

/** Mail frames run no scripts, so the Tab key in them is watched from here. */
function watchTabInMail(focused: Element | null): void {
  const mailDocument = focused instanceof HTMLIFrameElement ? focused.contentDocument : null;
  if (!mailDocument) return;
  mailDocument.addEventListener("keydown", noteTab, true);
  lastFocused = focused as HTMLElement;
}

function acceptFocus(frame: RegisteredFrame): void {
  activeFrame = frame;
  lastFocused = frame.element;
  reasons.returningTo = null;
  unexplainedFocus = null;
  notifyFrame(frame, "entered");
}

function reclaimUnlessClicked(frame: RegisteredFrame): void {
  const now = performance.now();
  if (unexplainedFocus?.frame !== frame) unexplainedFocus = { frame, since: now };
  const mayBeClicked = frame.element.matches(":hover") && now - unexplainedFocus.since < CLICK_REPORT_MS;
  if (!mayBeClicked) reclaimFocus(frame);
}

function reclaimFocus(thief: RegisteredFrame): void {
  const guard = guardOf(thief);
  guard.thefts++;
  unexplainedFocus = null;
  reclaimedAt = performance.now();
  // While the app is locked, the only thing to type is the PIN, so one theft is enough.
  if (guard.thefts >= THEFTS_MAX || useStore.getState().locked) removeMisbehavingFrame(thief, "focus");
  else thief.element.blur();
  window.focus();
  const before = lastFocused;
  // The browser is still taking the focus from the thief, and would take it from another frame too.
  if (frameOfElement(before)) setTimeout(() => before?.focus(), POLL_MS);
  else before?.focus({ preventScroll: true });
}

/**
 * Called by any code that gives the focus back, such as a closing dialog. The frame then takes the focus
 * itself: if the page focused it, other frames could steal the focus from it undetected.
 */
function returnFocus(frame: RegisteredFrame): void {
  const guard = guardOf(frame);
  if (guard.canReturn) {
    guard.canReturn = false;
    reasons.returningTo = frame;
    notifyFrame(frame, "returned");
  } else if (mayTakeFocus(frame, performance.now(), reasons)) {
    // Tab wraps around from the end of a dialog to its beginning.
    HTMLElement.prototype.focus.call(frame.element);
  }
  // Otherwise the frame had stolen the focus when the page remembered where to return. Don't return there.
}
