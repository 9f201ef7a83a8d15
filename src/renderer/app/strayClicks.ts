/**
 * Elements that a click may remove: a dialog, a menu, a notice, or a row whose message then covers the list.
 */
const MAY_GO = '[data-cover], [role="dialog"], [role="menu"], [role="status"], [role="row"]';

/**
 * Some people double-click everything. The second click must not press whatever replaced the element that the
 * first click removed, and must not repeat a main button's action.
 */
export function ignoreStrayClicks(): void {
  let pressed: Element | null = null;
  window.addEventListener(
    "click",
    (event) => {
      const target = event.target instanceof Element ? event.target : null;
      const isStray =
        (pressed && !pressed.checkVisibility()) || target?.closest('[type="submit"], [data-once]');
      if (event.detail > 1 && isStray) {
        event.preventDefault();
        event.stopPropagation();
      } else {
        pressed = target?.closest(MAY_GO) ?? null;
      }
    },
    { capture: true },
  );
}
