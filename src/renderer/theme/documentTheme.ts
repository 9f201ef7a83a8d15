import { type AppSettings, DEFAULT_SETTINGS } from "../../common/records/settings";
import type { AppearanceAnswer } from "../../common/records/shell";
import { type ResolvedTheme, resolveTheme } from "../../common/theme";

type ThemeSettings = Pick<AppSettings, "theme" | "glass" | "glassTransparency" | "reduceTransparency">;

const DARK_QUERY = "(prefers-color-scheme: dark)";
const REDUCED_TRANSPARENCY_QUERY = "(prefers-reduced-transparency: reduce)";

/** The settings that the page was last themed from. */
let settings: ThemeSettings | null = null;
/** Whether the window can be translucent, as the core last reported it; null before the first report. */
let windowMaterial: AppearanceAnswer | null = null;
let latestRequest = 0;

/** Themes the page from the settings and the system, and tells the core which colours the window needs. */
export function applyDocumentTheme(newSettings: ThemeSettings | null): void {
  if (!settings) watchSystem();
  settings = { ...DEFAULT_SETTINGS, ...newSettings };
  const painted = resolveNow(settings);
  paint(painted);
  const request = ++latestRequest;
  // `mode` is the user's choice, which may be "system"; `scheme` is what it means now, "light" or "dark".
  globalThis.mail?.appearance?.apply({ mode: painted.mode, scheme: painted.scheme }).then(
    (report) => {
      storeMaterial(report);
      if (request === latestRequest) repaintIfChanged(painted);
    },
    () => {},
  );
}

function watchSystem(): void {
  const reapply = () => applyDocumentTheme(settings);
  globalThis.matchMedia?.(DARK_QUERY).addEventListener("change", reapply);
  globalThis.matchMedia?.(REDUCED_TRANSPARENCY_QUERY).addEventListener("change", reapply);
  window.addEventListener("focus", reapply);
}

function storeMaterial(report: AppearanceAnswer): void {
  const isNew =
    windowMaterial?.supported !== report.supported ||
    windowMaterial.osReducedTransparency !== report.osReducedTransparency;
  windowMaterial = report;
  if (isNew) notifyMaterialListeners();
}

/**
 * Paints again if the core's report changes the theme. Compares with what was painted before the report and not
 * with the page, which may show a preview by now.
 */
function repaintIfChanged(painted: ResolvedTheme): void {
  const theme = resolveNow(settings!);
  const isChanged =
    theme.glass !== painted.glass ||
    theme.palette !== painted.palette ||
    theme.transparency !== painted.transparency;
  if (isChanged) paint(theme);
}

/** Previews the window with a transparency that hasn't been saved yet. */
export function previewGlassTransparency(level: number): void {
  if (settings) paint(resolveNow({ ...settings, glassTransparency: level }));
}

function resolveNow({ theme, glass, glassTransparency, reduceTransparency }: ThemeSettings): ResolvedTheme {
  return resolveTheme(theme, {
    systemDark: matches(DARK_QUERY),
    glass,
    reduceTransparency,
    osReducedTransparency: osReducesTransparency(),
    // Until the core reports, assume that the window can be translucent: painting it solid first would flash.
    nativeMaterialSupported: windowMaterial?.supported ?? true,
    transparency: glassTransparency,
  });
}

function osReducesTransparency(): boolean {
  return matches(REDUCED_TRANSPARENCY_QUERY) || windowMaterial?.osReducedTransparency === true;
}

function matches(query: string): boolean {
  const list = globalThis.matchMedia?.(query);
  return list !== undefined && list.media !== "not all" && list.matches;
}

/** Applies a theme to the page. Notifies the settings page when the glass turns solid or back, since it explains why. */
function paint(theme: ResolvedTheme): void {
  const root = document.documentElement;
  const previousGlass = root.dataset.glass;
  if (previousGlass !== undefined && previousGlass !== theme.glass) setTimeout(notifyMaterialListeners);
  const previousPalettes = [...root.classList].filter((name) => name.startsWith("palette-"));
  root.classList.remove(...previousPalettes, "dark", "glass");
  root.classList.add(...theme.classes);
  root.dataset.theme = theme.palette;
  root.dataset.glass = theme.glass;
  root.dataset.scheme = theme.scheme;
  root.style.setProperty("--glass-t", String(theme.transparency));
}

/** Why glass shows solid although see-through glass was chosen. */
export function glassSolidReason({ glass, reduceTransparency }: ThemeSettings): "unsupported" | "os" | null {
  if (!glass || reduceTransparency) return null;
  if (windowMaterial?.supported === false) return "unsupported";
  return osReducesTransparency() ? "os" : null;
}

// What `glassSolidReason` depends on, in the form that `useSyncExternalStore` needs.

let materialVersion = 0;
const materialListeners = new Set<() => void>();

export function subscribeAppearanceHost(callback: () => void): () => void {
  materialListeners.add(callback);
  return () => materialListeners.delete(callback);
}

export function appearanceHostVersion(): number {
  return materialVersion;
}

function notifyMaterialListeners(): void {
  materialVersion++;
  for (const listener of [...materialListeners]) listener();
}
