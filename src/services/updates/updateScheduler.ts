import type { AppSettings } from "../../common/records/settings";
import type { UpdateStatus } from "../../common/records/updates";
import { MINUTE_MS } from "../../common/time";
import { isNewer } from "../../common/versions";
import { type EngineContext, type EngineService, inBackground } from "../../engine/context";
import type { UpdateFeed } from "./updateFeed";
import type { Updater } from "./updater";

const FIRST_LOOK_MS = 30_000;
const LOOK_AGAIN_MS = 60 * MINUTE_MS;
const RESUME_DELAY_MS = 15_000;
const VERSION_POLL_MS = 15 * MINUTE_MS;
const HINT_DEBOUNCE_MS = 5 * MINUTE_MS;

/** States in which looking for a version by itself would disturb something. */
const BUSY: readonly UpdateStatus["state"][] = ["disabled", "checking", "downloading", "downloaded"];

/** Decides when the updater looks for a new version without being asked. */
export class UpdateScheduler implements EngineService {
  private nextLook: NodeJS.Timeout | undefined;
  private poll: NodeJS.Timeout | undefined;
  private stopResume = () => {};
  private hasLooked = false;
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
    this.lookIn(FIRST_LOOK_MS);
    this.stopResume = desktop.on("resume", () => this.lookIn(RESUME_DELAY_MS));
    this.poll = setInterval(() => inBackground(() => this.askForVersion()), this.pollMs).unref();
  }

  stop(): void {
    clearTimeout(this.nextLook);
    clearInterval(this.poll);
    this.stopResume();
  }

  settingsChanged({ updates }: AppSettings, { updates: before }: AppSettings): void {
    const channelChanged = updates.earlyUpdates !== before.earlyUpdates;
    if (channelChanged) this.lastHint = null;
    const turnedOn = updates.autoCheck && !before.autoCheck && this.hasLooked;
    if (channelChanged || turnedOn) this.look();
  }

  windowShown(isShown: boolean): void {
    if (!isShown) {
      this.hiddenSince ??= Date.now();
      return;
    }
    const wasHiddenLong = this.hiddenSince !== null && Date.now() - this.hiddenSince > LOOK_AGAIN_MS;
    this.hiddenSince = null;
    if (wasHiddenLong) this.lookIn(0);
  }

  /** Somebody says that there is a new version; whether there is, only the feed can tell. */
  versionsHeard(stable: string, beta?: string): void {
    const { state, version: offered, currentVersion } = this.updater.current();
    const version = this.settings.earlyUpdates && beta && isNewer(beta, stable) ? beta : stable;
    if (!isNewer(version, currentVersion) || (state === "available" && offered === version)) return;
    const isKnown = this.lastHint?.version === version && Date.now() - this.lastHint.at < HINT_DEBOUNCE_MS;
    if (isKnown || !this.mayLook) return;
    this.lastHint = { version, at: Date.now() };
    this.look();
  }

  private get settings() {
    return this.context.store.getSettings().updates;
  }

  private get mayLook(): boolean {
    return this.settings.autoCheck && !BUSY.includes(this.updater.current().state);
  }

  private look(): void {
    if (this.mayLook) inBackground(() => this.updater.check());
  }

  /** After the next look comes one every hour. */
  private lookIn(ms: number): void {
    clearTimeout(this.nextLook);
    this.nextLook = setTimeout(() => {
      this.hasLooked = true;
      this.lookIn(LOOK_AGAIN_MS);
      this.look();
    }, ms).unref();
  }

  private async askForVersion(): Promise<void> {
    if (!this.settings.autoCheck) return;
    const published = await this.feed.publishedVersions().catch(() => null);
    if (published) this.versionsHeard(published.version, published.beta);
  }
}
