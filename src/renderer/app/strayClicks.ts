import { isListHidden } from "../store/isOnePane";
import { useStore } from "../store/store";

/** Two clicks further apart are both meant. Browsers count clicks as one double click for up to 500 ms. */
const DOUBLE_CLICK_MS = 250;

/** A notice such as "Undo" can appear under the pointer, and even a slow double click isn't meant for it. */
const NOTICE_CLICK_MS = 1200;
/** The same for the next message, and for "Send" in a letter that comes back. */
const NEXT_CLICK_MS = 500;
/** How far the mouse slips during a click, or between two. Further away, the user has aimed. */
const SLIP_PX = 10;

/** `data-cover` is the area around a dialog, which closes it. */
const CONTROLS = "a, button, input, select, textarea, label, summary, [role], [data-cover]";

/** Controls that act on something else when they are pressed again, such as the next message. */
const ACTS_ONCE = '[type="submit"], [data-ignore-double-click]';

type Point = Pick<MouseEvent, "x" | "y">;
const isNear = (one: Point, other: Point) => Math.hypot(one.x - other.x, one.y - other.y) <= SLIP_PX;

/** How long it takes to aim at what a click has put under the pointer. */
function aimingMs(control: Element | null, isOther: boolean): number {
  if (control?.closest("[data-notice]")) return NOTICE_CLICK_MS;
  // Beside the list, users see which message is next, and mean each click on the same tool.
  const isNew = isOther || isListHidden(useStore.getState());
  return isNew && control?.closest("[data-reading-pane], [data-letter] footer") ? NEXT_CLICK_MS : 0;
}

/**
 * Some people double-click everything. The second click must not press what the first one has put under the pointer,
 * such as the next recipient's × or the page behind a dialog, and must not repeat a main button's action.
 *
 * For others, the mouse slips while they click. The browser takes that for a drag, so the control is pressed from here.
 */
export function correctClicks(): void {
  /** The last press, leaving out stray clicks. */
  let pressed = { control: null as Element | null, x: 0, y: 0, timeStamp: 0 };
  let last = new MouseEvent("mousedown");
  let isStray = false;
  const onPress = (event: MouseEvent) => {
    const control = event.target instanceof Element ? event.target.closest(CONTROLS) : null;
    // `detail` counts the clicks at one place, but starts from 1 again after a third.
    const isNext = event.detail > 1 || last.detail === 3;
    const isQuick = isNext && event.timeStamp - last.timeStamp < DOUBLE_CLICK_MS;
    const isOther = control !== pressed.control;
    const isAimed =
      !isNear(event, pressed) || event.timeStamp - pressed.timeStamp >= aimingMs(control, isOther);
    isStray = (isQuick || !isAimed) && (isOther || control?.closest(ACTS_ONCE) != null);
    if (!isStray) pressed = { control, x: event.x, y: event.y, timeStamp: event.timeStamp };
    last = event;
    // Some controls already act when the mouse button goes down.
    ignoreIfStray(event);
  };
  const ignoreIfStray = (event: MouseEvent) => {
    // A click without a number comes from the keyboard.
    if (!isStray || event.detail === 0) return;
    event.preventDefault();
    event.stopPropagation();
  };
  window.addEventListener("mousedown", onPress, true);
  window.addEventListener("click", ignoreIfStray, true);
  window.addEventListener("dragend", (event) => {
    if (isNear(event, last)) last.target?.dispatchEvent(new MouseEvent("click", last));
  });
  window.addEventListener("keydown", ignoreStrayEnter, true);
}

/** When Enter or the space bar was pressed, if no other key has been pressed since. */
let pressedAt = Number.NEGATIVE_INFINITY;

/** The second of two quick presses must not confirm the warning that the first has opened, such as "Empty Trash?". */
function ignoreStrayEnter(event: KeyboardEvent): void {
  const { key, target, timeStamp } = event;
  const isQuick = timeStamp - pressedAt < DOUBLE_CLICK_MS;
  pressedAt = key === "Enter" || key === " " ? timeStamp : Number.NEGATIVE_INFINITY;
  const confirmsWarning = target instanceof Element && target.matches("[aria-modal] [data-danger]");
  if (!(isQuick && confirmsWarning) && !isHeldEnter(event)) return;
  event.preventDefault();
  event.stopPropagation();
}

/** While Enter is held down, the browser presses the button, or sends the form, again and again. */
function isHeldEnter({ key, repeat, target }: KeyboardEvent): boolean {
  const isLongText =
    target instanceof HTMLElement && (target.isContentEditable || target.tagName === "TEXTAREA");
  return repeat && key === "Enter" && !isLongText;
}
