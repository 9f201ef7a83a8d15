import { noteAction, wasPageAt } from "./pagePlaces";

/**
 * A plug-in can make its page vanish while the user clicks or types in it. The next click or key would then hit what
 * was behind the page, such as the tick box of a permission. So both are ignored for a moment, unless the user has
 * closed the page. The same goes for a click where a page was until it moved.
 */

const PAUSE_MS = 1000;
/** How long the program may take to do what closes a page, such as switching off its plug-in. */
const REQUEST_MS = 500;

const MOUSE_EVENTS = ["pointerdown", "pointerup", "mousedown", "mouseup", "click", "auxclick", "contextmenu"];

/** Lies over the whole window during a pause, since the page gets no events from the frames that show mail. */
const cover = document.createElement("div");
cover.className = "fixed inset-0 z-[1000]";
let coverTimer: ReturnType<typeof setTimeout>;

/** When the user last did something that may close a plug-in's page. */
let lastRequestAt = Number.NEGATIVE_INFINITY;

export function startInputPauses(): void {
  addEventListener("pointerdown", dropIfMeantForPage, true);
  for (const type of MOUSE_EVENTS)
    addEventListener(type, (event) => event.target === cover && drop(event), true);
  addEventListener("keydown", (event) => cover.isConnected && !isTyping(event) && drop(event), true);
  addEventListener("click", noteInput, true);
  addEventListener("keydown", noteInput, true);
  for (const type of ["pointerup", "keydown", "wheel", "resize"]) addEventListener(type, noteAction, true);
}

function dropIfMeantForPage(event: PointerEvent): void {
  if (!wasPageAt(event)) return;
  pauseInput();
  // The rest of the click hits the cover.
  drop(event);
}

function drop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** Whether the key only writes text. Enter can do more than that in a field of one line. */
function isTyping({ target, key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  const isInText = target instanceof Element && target.matches(":read-write");
  return isInText && !ctrlKey && !metaKey && !altKey && (key !== "Enter" || !target.matches("input"));
}

function noteInput({ isTrusted, target }: Event): void {
  // The plug-in's dialog says itself when the user closes it.
  const isInDialog = target instanceof Element && target.closest("[data-cover]:has([data-plugin-surface])");
  if (isTrusted && !isInDialog) noteCloseRequest();
}

/** Called when the user closes a plug-in's page. */
export function noteCloseRequest(): void {
  lastRequestAt = performance.now();
}

/** Called when a plug-in's page has vanished. What the user did before it was shown didn't ask for that. */
export function pauseInputUnlessRequested(shownAt: number): void {
  if (lastRequestAt <= shownAt || performance.now() - lastRequestAt >= REQUEST_MS) pauseInput();
}

function pauseInput(): void {
  document.body.append(cover);
  clearTimeout(coverTimer);
  coverTimer = setTimeout(() => cover.remove(), PAUSE_MS);
}
