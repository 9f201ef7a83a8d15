import { canFocus } from "../ui/tabStops";

const LOOK_EVERY_MS = 50;
const LOOKS = 21;
const FLASH_MS = 2200;

/**
 * Brings a setting into view, lights it up and puts the focus into it. Pages that load their data first draw it late,
 * or what stands above it, so this looks again for a while; the function that it returns ends that.
 */
export function showSetting(area: Element, id: string): () => void {
  let looks = 0;
  let shown: HTMLElement | null = null;
  let height = 0;
  const look = () => {
    const found = area.querySelector<HTMLElement>(`[data-setting="${CSS.escape(id)}"]`);
    if (found && found !== shown) pointOut(found);
    else if (found && area.scrollHeight !== height) bringIntoView(found);
    shown = found;
    height = area.scrollHeight;
    if (++looks === LOOKS) clearInterval(timer);
  };
  const timer = setInterval(look, LOOK_EVERY_MS);
  return () => clearInterval(timer);
}

function bringIntoView(setting: HTMLElement): void {
  const calm = matchMedia("(prefers-reduced-motion: reduce)").matches;
  // The middle of a long list says nothing.
  const block = setting.offsetHeight < innerHeight / 2 ? "center" : "start";
  setting.scrollIntoView({ block, behavior: calm ? "auto" : "smooth" });
}

function pointOut(setting: HTMLElement): void {
  bringIntoView(setting);
  setting.classList.remove("setting-flash");
  // Read between the two changes, so that the animation starts anew.
  void setting.offsetWidth;
  setting.classList.add("setting-flash");
  setTimeout(() => setting.classList.remove("setting-flash"), FLASH_MS);
  const controls = "input, select, textarea, button";
  const control = setting.matches(controls)
    ? setting
    : [...setting.querySelectorAll<HTMLElement>(controls)].find(canFocus);
  control?.focus({ preventScroll: true });
}
