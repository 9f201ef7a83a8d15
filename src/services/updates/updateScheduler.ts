import type { AppSettings } from "../../common/records/settings";
import type { UpdateStatus } from "../../common/records/updates";
import { MINUTE_MS } from "../../common/time";
import { isNewerVersion } from "../../common/versions";
import { type EngineContext, type EngineService, inBackground } from "../../engine/context";
import type { UpdateFeed } from "./updateFeed";
import type { Updater } from "./updater";

const FIRST_CHECK_MS = 30_000;
const RECHECK_MS = 60 * MINUTE_MS;
const RESUME_DELAY_MS = 15_000;
const VERSION_POLL_MS = 15 * MINUTE_MS;
const HINT_DEBOUNCE_MS = 5 * MINUTE_MS;

/** States in which an automatic check would interfere. */
const BUSY: readonly UpdateStatus["state"][] = ["disabled", "checking", "downloading", "downloaded"];

/** Decides when the updater checks for a new version automatically. */
export class UpdateScheduler implements EngineService {
  private nextCheck: NodeJS.Timeout | undefined;
  private poll: NodeJS.Timeout | undefined;
  private stopListening = () => {};
  private hasReachedFirstCheck = false;
  private hiddenSince: number | null = null;
  private lastHint: { version: string; at: number } | null = null;

  constructor(
    private readonly context: EngineContext,
    private readonly updater: Updater,
    private readonly feed: UpdateFeed,
    private readonly pollMs = VERSION_POLL_MS,
  ) {}

  start(): void {
    const { window, desktop } = this.context.deps;
    if (window()?.visible === false) this.hiddenSince = Date.now();
    this.scheduleCheck(FIRST_CHECK_MS);
    this.stopListening = desktop.on("resume", () => this.scheduleCheck(RESUME_DELAY_MS));
    this.poll = setInterval(() => inBackground(() => this.askForVersion()), this.pollMs).unref();
  }

  stop(): void {
    clearTimeout(this.nextCheck);
    clearInterval(this.poll);
    this.stopListening();
  }

  onSettingsChanged({ updates }: AppSettings, { updates: before }: AppSettings): void {
    const channelChanged = updates.earlyUpdates !== before.earlyUpdates;
    if (channelChanged) this.lastHint = null;
    const turnedOn = updates.autoCheck && !before.autoCheck && this.hasReachedFirstCheck;
    if (channelChanged || turnedOn) this.checkIfAllowed();
  }

  onWindowShown(isShown: boolean): void {
    if (!isShown) {
      this.hiddenSince ??= Date.now();
      return;
    }
    const wasHiddenLong = this.hiddenSince !== null && Date.now() - this.hiddenSince > RECHECK_MS;
    this.hiddenSince = null;
    if (wasHiddenLong) this.scheduleCheck(0);
  }

  /** Handles a hint that there is a new version; only the feed can confirm it. */
  onVersionsPublished(stable: string, beta?: string): void {
    const { state, version: offered, currentVersion } = this.updater.getStatus();
    const version = this.settings.earlyUpdates && beta && isNewerVersion(beta, stable) ? beta : stable;
    if (!isNewerVersion(version, currentVersion) || (state === "available" && offered === version)) return;
    const isKnown = this.lastHint?.version === version && Date.now() - this.lastHint.at < HINT_DEBOUNCE_MS;
    if (isKnown || !this.mayCheck) return;
    this.lastHint = { version, at: Date.now() };
    this.checkIfAllowed();
  }

  private get settings() {
    return this.context.store.getSettings().updates;
  }

  private get mayCheck(): boolean {
    return this.settings.autoCheck && !BUSY.includes(this.updater.getStatus().state);
  }

  private checkIfAllowed(): void {
    if (this.mayCheck) inBackground(() => this.updater.check());
  }

  /** After the next check, checks run every hour. */
  private scheduleCheck(ms: number): void {
    clearTimeout(this.nextCheck);
    this.nextCheck = setTimeout(() => {
      this.hasReachedFirstCheck = true;
      this.scheduleCheck(RECHECK_MS);
      this.checkIfAllowed();
    }, ms).unref();
  }

  private async askForVersion(): Promise<void> {
    if (!this.settings.autoCheck) return;
    const published = await this.feed.fetchPublishedVersions().catch(() => null);
    if (published) this.onVersionsPublished(published.version, published.beta);
  }
}
