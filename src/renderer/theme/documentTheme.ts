import { type AppSettings, DEFAULT_SETTINGS } from "../../common/records/settings";
import type { AppearanceAnswer } from "../../common/records/shell";
import { type ResolvedTheme, resolveTheme } from "../../common/theme";

type ThemeSettings = Pick<AppSettings, "theme" | "glass" | "glassTransparency" | "reduceTransparency">;

const DARK_QUERY = "(prefers-color-scheme: dark)";
const REDUCED_TRANSPARENCY_QUERY = "(prefers-reduced-transparency: reduce)";

/** The core's latest report on the window's material; null before the first one. */
let host: AppearanceAnswer | null = null;
let hostVersion = 0;
const hostListeners = new Set<() => void>();

let last: ThemeSettings | null = null;
let newestApply = 0;

export function subscribeAppearanceHost(callback: () => void): () => void {
  hostListeners.add(callback);
  return () => hostListeners.delete(callback);
}

export function appearanceHostVersion(): number {
  return hostVersion;
}

function announceHost(): void {
  hostVersion++;
  for (const listener of [...hostListeners]) listener();
}

function matches(query: string): boolean {
  const list = globalThis.matchMedia?.(query);
  return list !== undefined && list.media !== "not all" && list.matches;
}

function osReducesTransparency(): boolean {
  return matches(REDUCED_TRANSPARENCY_QUERY) || host?.osReducedTransparency === true;
}

function resolveNow(settings: ThemeSettings): ResolvedTheme {
  return resolveTheme(settings.theme, {
    systemDark: matches(DARK_QUERY),
    glass: settings.glass,
    reduceTransparency: settings.reduceTransparency,
    osReducedTransparency: osReducesTransparency(),
    // Where translucent windows are supported, ours opens as one: painting it solid first would flash.
    nativeMaterialSupported: host?.supported ?? true,
    transparency: settings.glassTransparency,
  });
}

function paint(theme: ResolvedTheme): void {
  const root = document.documentElement;
  const before = root.dataset.glass;
  if (before !== undefined && before !== theme.glass) setTimeout(announceHost);
  const former = [...root.classList].filter((name) => name.startsWith("palette-"));
  root.classList.remove(...former, "dark", "glass");
  root.classList.add(...theme.classes);
  root.dataset.theme = theme.palette;
  root.dataset.glass = theme.glass;
  root.dataset.scheme = theme.scheme;
  root.style.setProperty("--glass-t", String(theme.transparency));
}

function watchEnvironment(): void {
  const again = () => applyDocumentTheme(last);
  globalThis.matchMedia?.(DARK_QUERY).addEventListener("change", again);
  globalThis.matchMedia?.(REDUCED_TRANSPARENCY_QUERY).addEventListener("change", again);
  window.addEventListener("focus", again);
}

/** Themes the page from the settings and the system, and tells the core which colours the window needs. */
export function applyDocumentTheme(settings: ThemeSettings | null): void {
  const first = last === null;
  const current = { ...DEFAULT_SETTINGS, ...settings };
  last = current;
  if (first) watchEnvironment();
  const painted = resolveNow(current);
  paint(painted);
  const apply = ++newestApply;
  globalThis.mail?.appearance?.apply({ mode: painted.mode, scheme: painted.scheme }).then(
    (answer) => {
      const changed =
        host?.supported !== answer.supported || host.osReducedTransparency !== answer.osReducedTransparency;
      host = answer;
      if (changed) announceHost();
      if (apply !== newestApply) return;
      const theme = resolveNow(current);
      const differs =
        theme.glass !== painted.glass ||
        theme.palette !== painted.palette ||
        theme.transparency !== painted.transparency;
      if (differs) paint(theme);
    },
    () => {},
  );
}

/** Previews the window with a transparency that hasn't been saved yet. */
export function previewGlassTransparency(level: number): void {
  if (last) paint(resolveNow({ ...last, glassTransparency: level }));
}

/** Why glass shows solid although see-through glass was chosen. */
export function glassSolidReason(settings: ThemeSettings): "unsupported" | "os" | null {
  if (!settings.glass || settings.reduceTransparency) return null;
  if (host?.supported === false) return "unsupported";
  return osReducesTransparency() ? "os" : null;
}
