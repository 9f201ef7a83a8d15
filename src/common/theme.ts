import { DEFAULT_GLASS_TRANSPARENCY, type ThemeMode } from "./records/settings";

export const THEME_MODES: readonly ThemeMode[] = ["system", "light", "dark"];
/** The window's background where the system can draw translucent windows. */
export const GLASS_MATERIAL = "acrylic";

interface ThemeEnvironment {
  systemDark?: boolean;
  glass?: boolean;
  reduceTransparency?: boolean;
  osReducedTransparency?: boolean;
  nativeMaterialSupported?: boolean;
  transparency?: number;
}

export interface ResolvedTheme {
  mode: ThemeMode;
  palette: "light" | "dark" | "glassy-white" | "glassy-ash";
  scheme: "light" | "dark";
  glassy: boolean;
  /** "native" when the window itself is translucent, "solid" when it is drawn without translucency. */
  glass: "off" | "native" | "solid";
  /** 0 to 1. */
  transparency: number;
  classes: string[];
}

export function clampTransparency(value: unknown): number {
  if (typeof value !== "number" || !Number.isFinite(value)) return DEFAULT_GLASS_TRANSPARENCY;
  return Math.min(100, Math.max(0, Math.round(value)));
}

/** `theme` may be one of the former glass themes, which a stored record can still hold. */
export function resolveTheme(theme: string, environment: ThemeEnvironment): ResolvedTheme {
  const formerGlass = theme === "glassy-white" || theme === "glassy-ash";
  const mode = themeMode(theme);
  const scheme = mode === "system" ? (environment.systemDark ? "dark" : "light") : mode;
  const glassy = environment.glass === true || formerGlass;
  const palette = glassy ? (scheme === "dark" ? "glassy-ash" : "glassy-white") : scheme;
  const translucent =
    glassy &&
    !environment.reduceTransparency &&
    !environment.osReducedTransparency &&
    environment.nativeMaterialSupported === true;
  return {
    mode,
    palette,
    scheme,
    glassy,
    glass: glassy ? (translucent ? "native" : "solid") : "off",
    transparency: translucent ? clampTransparency(environment.transparency) / 100 : 0,
    classes: [`palette-${palette}`, ...(scheme === "dark" ? ["dark"] : []), ...(glassy ? ["glass"] : [])],
  };
}

function themeMode(theme: string): ThemeMode {
  if (theme === "glassy-white") return "light";
  if (theme === "glassy-ash") return "dark";
  return THEME_MODES.find((mode) => mode === theme) ?? "system";
}
