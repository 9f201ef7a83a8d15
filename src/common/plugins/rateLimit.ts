/** So many of something within so much time, for each plug-in. */
export class RateLimit {
  private readonly times = new Map<string, number[]>();

  constructor(
    private readonly most = 10,
    private readonly windowMs = 60_000,
  ) {}

  allow(pluginId: string, now = Date.now()): boolean {
    const recent = (this.times.get(pluginId) ?? []).filter((time) => now - time < this.windowMs);
    const isAllowed = recent.length < this.most;
    this.times.set(pluginId, isAllowed ? [...recent, now] : recent);
    return isAllowed;
  }

  /** The plug-in has all of it again. */
  renew(pluginId: string): void {
    this.times.delete(pluginId);
  }
}
