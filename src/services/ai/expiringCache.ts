/** Briefly caches a server's answer, since the AI page polls every few seconds. */
export class ExpiringCache<T> {
  private latest: { url: string; at: number; value: Promise<T> } | null = null;

  constructor(
    private readonly ask: (url: string) => Promise<T>,
    private readonly maxAgeMs: number,
  ) {}

  get(url: string, force = false): Promise<T> {
    if (force || this.latest?.url !== url || Date.now() - this.latest.at > this.maxAgeMs) {
      this.latest = { url, at: Date.now(), value: this.ask(url) };
    }
    return this.latest.value;
  }
}
