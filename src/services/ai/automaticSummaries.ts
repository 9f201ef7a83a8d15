import { codedAiError } from "./aiError";

const supersededError = () =>
  codedAiError("unavailable", "superseded", "The AI was needed for another request.");

/** A model on this computer does one job at a time, so summaries that the user didn't ask for must give way. */
export class AutomaticSummaries {
  private allController = new AbortController();
  private newestController = new AbortController();

  /** Aborts at the user's next request. */
  get signal(): AbortSignal {
    return this.allController.signal;
  }

  /**
   * The signal for summarising the conversation that was just opened. It aborts when another conversation is opened, or
   * when the user asks for anything.
   */
  cancelPrevious(): AbortSignal {
    this.newestController.abort(supersededError());
    this.newestController = new AbortController();
    return AbortSignal.any([this.signal, this.newestController.signal]);
  }

  cancelAll(): void {
    this.allController.abort(supersededError());
    this.allController = new AbortController();
  }
}
