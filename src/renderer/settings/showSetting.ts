import { canFocus } from "../ui/tabStops";

const POLL_MS = 50;
const POLLS_MAX = 21;
const FLASH_MS = 2200;

/**
 * Scrolls a setting into view, highlights it and focuses it. Pages that load data first render the setting,
 * or the content above it, late, so this keeps checking for a while. Returns a function that stops it.
 */
export function showSetting(area: Element, id: string): () => void {
  let polls = 0;
  let shown: HTMLElement | null = null;
  let height = 0;
  const poll = () => {
    const found = area.querySelector<HTMLElement>(`[data-setting="${CSS.escape(id)}"]`);
    if (found && found !== shown) highlight(found);
    else if (found && area.scrollHeight !== height) bringIntoView(found);
    shown = found;
    height = area.scrollHeight;
    if (++polls === POLLS_MAX) clearInterval(timer);
  };
  const timer = setInterval(poll, POLL_MS);
  return () => clearInterval(timer);
}

function bringIntoView(setting: HTMLElement): void {
  const calm = matchMedia("(prefers-reduced-motion: reduce)").matches;
  // Show a tall setting from its top: the middle of a long list gives no context.
  const block = setting.offsetHeight < innerHeight / 2 ? "center" : "start";
  setting.scrollIntoView({ block, behavior: calm ? "auto" : "smooth" });
}

function highlight(setting: HTMLElement): void {
  bringIntoView(setting);
  setting.classList.remove("setting-flash");
  // Forces a reflow between the two changes, so that the animation restarts.
  void setting.offsetWidth;
  setting.classList.add("setting-flash");
  setTimeout(() => setting.classList.remove("setting-flash"), FLASH_MS);
  // The buttons in the header of an account remove it, and the next Enter would press one.
  const controls = ":is(input, select, textarea, button):not(header *)";
  const control = setting.matches(controls)
    ? setting
    : [...setting.querySelectorAll<HTMLElement>(controls)].find(canFocus);
  control?.focus({ preventScroll: true });
}
