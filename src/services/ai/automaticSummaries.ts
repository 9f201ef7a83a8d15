import { codedAiError } from "./aiError";

const withdrawnError = () =>
  codedAiError("unavailable", "withdrawn", "The AI was needed for another request.");

/** A model on this computer does one job at a time, so summaries that the user didn't ask for must give way. */
export class AutomaticSummaries {
  private all = new AbortController();
  private newest = new AbortController();

  /** Aborts at the user's next request. */
  get signal(): AbortSignal {
    return this.all.signal;
  }

  /**
   * The signal for summarising the conversation that was just opened. It aborts when another conversation is opened, or
   * when the user asks for anything.
   */
  replaceNewest(): AbortSignal {
    this.newest.abort(withdrawnError());
    this.newest = new AbortController();
    return AbortSignal.any([this.signal, this.newest.signal]);
  }

  cancelAll(): void {
    this.all.abort(withdrawnError());
    this.all = new AbortController();
  }
}
