/**
 * Runs in frames with scripts of their own, such as those of plug-ins, but out of their reach. Before any script of the
 * frame can say a word, it hands the page a port that reports what the user does in there.
 */
const { port1: toPage, port2: ofPage } = new MessageChannel();
parent.postMessage(null, "*", [ofPage]);

/** Whether the user is in here, as the page says. Only the page itself is believed, not a frame between. */
let isEntered = false;
if (parent === top) {
  toPage.onmessage = ({ data }) => {
    isEntered = data !== "left";
    if (data === "returned") goOn();
  };
}

/** What had the focus in here: the browser forgets it when the page takes the keyboard. */
let last = /** @type {HTMLElement | null} */ (null);
addEventListener("focusout", ({ target }) => (last = /** @type {HTMLElement} */ (target)), true);
function goOn() {
  window.focus();
  last?.focus({ preventScroll: true });
}

/** What a frame that takes the keyboard catches before it must give it back: its scripts never learn of it. */
function hide(/** @type {KeyboardEvent} */ event) {
  if (isEntered || !event.isTrusted) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}
addEventListener("keydown", hide, true);
addEventListener("keyup", hide, true);

addEventListener("pointerdown", enter, true);
function enter(/** @type {Event} */ { isTrusted }) {
  if (!isTrusted) return;
  isEntered = true;
  toPage.postMessage("press");
}
addEventListener(
  "keydown",
  (event) => event.isTrusted && event.key === "Tab" && toPage.postMessage("tab"),
  true,
);

// On its way up: the frame's own scripts may have used it.
addEventListener("keydown", ({ isTrusted, key, defaultPrevented }) => {
  if (isTrusted && key === "Escape" && !defaultPrevented) toPage.postMessage("escape");
});

/** The browser opens a new window for these clicks, despite the sandbox. The core closes any that get past this. */
function refuseNewWindow(/** @type {MouseEvent} */ event) {
  const { button, ctrlKey, metaKey, shiftKey, altKey } = event;
  const isOnLink = event.composedPath().some((part) => part instanceof Element && part.matches(":any-link"));
  if (button === 1 || (isOnLink && (ctrlKey || metaKey || shiftKey || altKey))) event.preventDefault();
}
addEventListener("click", refuseNewWindow, true);
addEventListener("auxclick", refuseNewWindow, true);

addEventListener("keydown", keepFromBrowser, true);
addEventListener("contextmenu", prevent, true);
addEventListener("dragover", prevent, true);
addEventListener("drop", prevent, true);
addEventListener("wheel", keepFromZooming, { capture: true, passive: false });
