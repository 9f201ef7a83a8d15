const USES_MAX = 10;
const WINDOW_MS = 60_000;

/** Limits how often each plug-in may do something. */
export class RateLimit {
  private readonly times = new Map<string, number[]>();

  tryUse(pluginId: string): boolean {
    const now = Date.now();
    const recent = (this.times.get(pluginId) ?? []).filter((time) => now - time < WINDOW_MS);
    const isAllowed = recent.length < USES_MAX;
    this.times.set(pluginId, isAllowed ? [...recent, now] : recent);
    return isAllowed;
  }

  /** How long until the plug-in may do it again. */
  waitMs(pluginId: string): number {
    const recent = (this.times.get(pluginId) ?? []).slice(-USES_MAX);
    return recent.length < USES_MAX ? 0 : Math.max(0, recent[0]! + WINDOW_MS - Date.now());
  }

  /** Resets the plug-in's allowance. */
  reset(pluginId: string): void {
    this.times.delete(pluginId);
  }
}
