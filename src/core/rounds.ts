/**
 * Work that never runs twice at the same time. A call during a run triggers one more run, because the current one may
 * have missed its change.
 */
export class Rounds {
  private running: Promise<void> | null = null;
  private isRequested = false;

  constructor(private readonly round: () => Promise<void>) {}

  /** All calls during a run get the same promise. */
  run(): Promise<void> {
    this.isRequested = true;
    this.running ??= this.runWhileRequested();
    return this.running;
  }

  /** Resolves when no run is in progress, however the last one ended. */
  async whenIdle(): Promise<void> {
    await this.running?.catch(() => {});
  }

  private async runWhileRequested(): Promise<void> {
    try {
      while (this.isRequested) {
        this.isRequested = false;
        await this.round();
      }
    } finally {
      // Must follow the last check of `isRequested` directly, or a call in between would wait for a run that is over.
      this.running = null;
    }
  }
}
