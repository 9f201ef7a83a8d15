/**
 * Work that runs once at a time. Who asks for it during a round waits for one more, since that round may have passed
 * by what they want to be done.
 */
export class Rounds {
  private running: Promise<void> | null = null;
  private isAsked = false;

  constructor(private readonly round: () => Promise<void>) {}

  /** Everybody who asks meanwhile gets the same promise. */
  ask(): Promise<void> {
    this.isAsked = true;
    this.running ??= this.runWhileAsked();
    return this.running;
  }

  /** Resolves when nothing runs any more, however it ended. */
  async settled(): Promise<void> {
    await this.running?.catch(() => {});
  }

  private async runWhileAsked(): Promise<void> {
    try {
      while (this.isAsked) {
        this.isAsked = false;
        await this.round();
      }
    } finally {
      // In the same moment as the last look at `isAsked`: who asks from now on must not wait for a run that is over.
      this.running = null;
    }
  }
}
