/**
 * Elements that a click may remove: a dialog with the area around it (`data-cover`), a menu, a notice, or a row
 * whose message then covers the list.
 */
const REMOVABLE = '[data-cover], [role="dialog"], [role="menu"], [role="status"], [role="row"]';

/** Two clicks further apart are both meant. Browsers count clicks as one double click for up to 500 ms. */
const DOUBLE_CLICK_MS = 250;

/**
 * Some people double-click everything. The second click must not press whatever replaced the element that the
 * first click removed, and must not repeat a main button's action.
 */
export function ignoreStrayClicks(): void {
  let lastRemovable: Element | null = null;
  let lastClickAt = 0;
  window.addEventListener(
    "click",
    (event) => {
      const target = event.target instanceof Element ? event.target : null;
      const isSecond = event.detail > 1 && event.timeStamp - lastClickAt < DOUBLE_CLICK_MS;
      const isStray =
        (lastRemovable && !lastRemovable.checkVisibility()) ||
        target?.closest('[type="submit"], [data-ignore-double-click]');
      if (isSecond && isStray) {
        event.preventDefault();
        event.stopPropagation();
      } else {
        lastRemovable = target?.closest(REMOVABLE) ?? null;
        lastClickAt = event.timeStamp;
      }
    },
    { capture: true },
  );
}
