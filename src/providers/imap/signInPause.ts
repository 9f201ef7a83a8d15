import { errorFields } from "../../common/errors";
import { MINUTE_MS } from "../../common/time";

/** The wait after each refusal in a row; the last one goes for all that follow. */
const WAITS_MS = [MINUTE_MS, 2 * MINUTE_MS, 5 * MINUTE_MS, 15 * MINUTE_MS];

/** Reasons that have nothing to do with the password. */
const PASSING = ["UNAVAILABLE", "LIMIT", "INUSE", "SERVERBUG"];

const isRefused = (error: unknown) =>
  errorFields(error).authenticationFailed === true &&
  !PASSING.includes(String((error as { serverResponseCode?: unknown }).serverResponseCode));

/**
 * Mail servers lock out whoever tries a wrong password again and again. Once one was refused, an account's connections
 * fail for a while with the same answer, without asking.
 */
export class SignInPause {
  private refusals = 0;
  private until = 0;
  private refusal: unknown = null;

  async heed(connect: () => Promise<void>): Promise<void> {
    if (this.isOn) throw this.refusal;
    try {
      await connect();
      this.refusals = 0;
    } catch (error) {
      // Another connection may have met the same refusal meanwhile.
      if (isRefused(error) && !this.isOn) this.begin(error);
      throw error;
    }
  }

  /** The next connection asks again. */
  end(): void {
    this.until = 0;
  }

  private get isOn(): boolean {
    return performance.now() < this.until;
  }

  private begin(refusal: unknown): void {
    this.refusal = refusal;
    this.until = performance.now() + WAITS_MS[Math.min(this.refusals++, WAITS_MS.length - 1)]!;
  }
}
