import { errorText } from "../../common/errors";
import { HOUR_MS } from "../../common/time";
import type { MailDb } from "../../core/mailDb";
import type { UpdateOffer } from "./updateFeed";

const KEY = "update.failedBuild";
const TRIES_MAX = 3;
const RETRY_AFTER_MS = 6 * HOUR_MS;

interface FailedBuild {
  sha512: string;
  tries: number;
  at: number;
  reason: string;
}

/**
 * Limits how often a package that doesn't build is tried, since each try costs a download of all its dependencies. It
 * gets a few tries, hours apart, because the cause may pass: a full disk, a lost connection.
 */
export class BuildRetries {
  constructor(private readonly store: MailDb) {}

  /** Runs `build`, or rejects with the reason of its last failure if it is not due again. */
  async attempt({ sha512 }: UpdateOffer, build: () => Promise<void>, signal: AbortSignal): Promise<void> {
    const stored = this.store.getKv<FailedBuild | null>(KEY, null);
    const last = stored?.sha512 === sha512 ? stored : null;
    if (last && (last.tries >= TRIES_MAX || Date.now() - last.at < RETRY_AFTER_MS))
      throw new Error(last.reason);
    try {
      await build();
    } catch (error) {
      const failed: FailedBuild = {
        sha512,
        tries: (last?.tries ?? 0) + 1,
        at: Date.now(),
        reason: errorText(error),
      };
      if (!signal.aborted) this.store.setKv(KEY, failed);
      throw error;
    }
  }

  reset(): void {
    this.store.setKv(KEY, null);
  }
}
