/**
 * Runs in frames that have their own scripts, such as those of plug-ins, but out of those scripts' reach. Before any of
 * them can post a message, it hands the page a port that reports the user's actions in the frame.
 *
 * The functions that aren't defined here come from `browserKeys.js`, which `pageScripts.ts` puts before this script.
 */
const { port1: toPage, port2: ofPage } = new MessageChannel();
parent.postMessage(null, "*", [ofPage]);

/** A page that hangs gets the user's clicks late, when they may be busy elsewhere. */
const LATE_MS = 1000;
const ageOf = (/** @type {Event} */ { timeStamp }) => performance.now() - timeStamp;
const report = (/** @type {string} */ action, /** @type {Event} */ event) =>
  event.isTrusted && toPage.postMessage({ action, age: ageOf(event) });

/** Whether the user has entered this frame. Only the top page may say so, not a frame in between. */
let isEntered = false;
if (parent === top) {
  toPage.onmessage = ({ data }) => {
    isEntered = data !== "left";
    if (data === "returned") restoreFocus();
  };
}

/** The element that last had the focus here. The browser forgets it when the page takes the focus. */
let last = /** @type {HTMLElement | null} */ (null);
addEventListener("focusout", ({ target }) => (last = /** @type {HTMLElement} */ (target)), true);
function restoreFocus() {
  window.focus();
  last?.focus({ preventScroll: true });
}

/** Hides keystrokes from the frame's scripts while the frame has the focus without the user's consent. */
function hide(/** @type {KeyboardEvent} */ event) {
  if (isEntered || !event.isTrusted) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}
addEventListener("keydown", hide, true);
addEventListener("keyup", hide, true);

addEventListener("pointerdown", enter, true);
function enter(/** @type {Event} */ event) {
  // Otherwise the page decides, and says so.
  if (event.isTrusted && ageOf(event) < LATE_MS) isEntered = true;
  report("press", event);
}
// Also a control that is pressed with the keyboard, but never a click that a script made up.
addEventListener("click", (event) => report("click", event), true);
addEventListener("keydown", (event) => event.key === "Tab" && report("tab", event), true);
addEventListener("wheel", (event) => report("wheel", event), { capture: true, passive: true });

// In the bubble phase, since the frame's own scripts may have handled the key.
addEventListener("keydown", (event) => {
  if (event.key === "Escape" && !event.defaultPrevented) report("escape", event);
});

/** The browser opens a new window for these clicks, despite the sandbox. The core closes any that get past this. */
function refuseNewWindow(/** @type {MouseEvent} */ event) {
  const { button, ctrlKey, metaKey, shiftKey, altKey } = event;
  const isOnLink = event.composedPath().some((part) => part instanceof Element && part.matches(":any-link"));
  if (button === 1 || (isOnLink && (ctrlKey || metaKey || shiftKey || altKey))) event.preventDefault();
}
addEventListener("click", refuseNewWindow, true);
addEventListener("auxclick", refuseNewWindow, true);

addEventListener("keydown", preventBrowserShortcut, true);
addEventListener("contextmenu", preventDefault, true);
addEventListener("dragover", preventDefault, true);
addEventListener("drop", preventDefault, true);
addEventListener("wheel", preventZoom, { capture: true, passive: false });
