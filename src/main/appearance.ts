import type { AppSettings } from "../common/records/settings";
import type { AppearanceAnswer, AppearanceRequest } from "../common/records/shell";
import { GLASS_MATERIAL, resolveTheme } from "../common/theme";
import type { Desktop, MainWindow } from "../desktop/desktop";
import type { EngineContext } from "../engine/context";
import type { Feature } from "../engine/feature";

/** The window's colour behind its page, so that it never flashes white. */
export const SOLID_WINDOW_BG = { light: "#f6f8fa", dark: "#0e141b" };

const TRANSPARENCY_CACHE_MS = 5000;

/** Keeps the window's own colours consistent with the page's theme. */
export class Appearance {
  private readonly supportsTranslucency: boolean;
  private background: string | null = null;
  private lastTransparencyCheck: { value: boolean; at: number } | null = null;

  constructor(
    private readonly desktop: Desktop,
    options: { noTranslucency: boolean },
  ) {
    this.supportsTranslucency = desktop.extras.hasTranslucentWindows && !options.noTranslucency;
  }

  /** Applies the saved theme, and returns the background colour for the window. */
  applySavedTheme(settings: AppSettings | null): string {
    const { mode, scheme } = resolveTheme(settings?.theme ?? "system", {
      systemDark: this.desktop.theme.systemDark,
    });
    this.desktop.theme.source = mode === "system" ? "system" : scheme;
    if (this.supportsTranslucency) return "#00000000";
    this.background = SOLID_WINDOW_BG[scheme];
    return this.background;
  }

  async apply(window: MainWindow | null, { mode, scheme }: AppearanceRequest): Promise<AppearanceAnswer> {
    const osReducedTransparency = await this.isTransparencyReduced();
    const source = mode === "system" ? "system" : scheme;
    if (this.desktop.theme.source !== source) this.desktop.theme.source = source;
    const wanted = SOLID_WINDOW_BG[scheme];
    if (!this.supportsTranslucency && window && !window.destroyed && this.background !== wanted) {
      window.setBackground(wanted);
      this.background = wanted;
    }
    return {
      supported: this.supportsTranslucency,
      osReducedTransparency,
      applied: this.supportsTranslucency ? GLASS_MATERIAL : "none",
    };
  }

  private async isTransparencyReduced(): Promise<boolean> {
    if (this.lastTransparencyCheck && Date.now() - this.lastTransparencyCheck.at < TRANSPARENCY_CACHE_MS)
      return this.lastTransparencyCheck.value;
    const value = await this.desktop.extras.isTransparencyOff();
    this.lastTransparencyCheck = { value, at: Date.now() };
    return value;
  }
}

export function appearanceFeature({ deps }: EngineContext) {
  const appearance = new Appearance(deps.desktop, { noTranslucency: deps.noTranslucency ?? false });
  const feature = {
    requests: { appearance: { apply: (request) => appearance.apply(deps.window(), request) } },
  } satisfies Feature;
  return { ...feature, appearance };
}
