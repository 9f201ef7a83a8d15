/** Limits how often each plug-in may do something within a period. */
export class RateLimit {
  private readonly times = new Map<string, number[]>();

  constructor(
    private readonly usesMax = 10,
    private readonly windowMs = 60_000,
  ) {}

  tryUse(pluginId: string, now = Date.now()): boolean {
    const recent = (this.times.get(pluginId) ?? []).filter((time) => now - time < this.windowMs);
    const isAllowed = recent.length < this.usesMax;
    this.times.set(pluginId, isAllowed ? [...recent, now] : recent);
    return isAllowed;
  }

  /** How long until the plug-in may do it again. */
  waitMs(pluginId: string, now = Date.now()): number {
    const recent = (this.times.get(pluginId) ?? []).slice(-this.usesMax);
    return recent.length < this.usesMax ? 0 : Math.max(0, recent[0]! + this.windowMs - now);
  }

  /** Resets the plug-in's allowance. */
  reset(pluginId: string): void {
    this.times.delete(pluginId);
  }
}
