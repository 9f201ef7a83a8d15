import { codedError } from "./aiError";

const withdrawn = () => codedError("unavailable", "withdrawn", "The AI was needed for another request.");

/** A model on this computer does one job at a time, so summaries that the user didn't ask for must give way. */
export class UnaskedSummaries {
  private all = new AbortController();
  private newest = new AbortController();

  /** Aborts at the user's next request. */
  get untilAsked(): AbortSignal {
    return this.all.signal;
  }

  /**
   * The signal for summarising the conversation that was just opened. It aborts when another conversation is opened, or
   * when the user asks for anything.
   */
  untilReplaced(): AbortSignal {
    this.newest.abort(withdrawn());
    this.newest = new AbortController();
    return AbortSignal.any([this.untilAsked, this.newest.signal]);
  }

  cancelAll(): void {
    this.all.abort(withdrawn());
    this.all = new AbortController();
  }
}
