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

  /** For a conversation that was just opened. Aborts at the user's next request, or when another one is opened. */
  untilReplaced(): AbortSignal {
    this.newest.abort(withdrawn());
    this.newest = new AbortController();
    return AbortSignal.any([this.untilAsked, this.newest.signal]);
  }

  withdraw(): void {
    this.all.abort(withdrawn());
    this.all = new AbortController();
  }
}
