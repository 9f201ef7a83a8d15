import { HOSTS, LEGACY_HOSTS, withoutTrailingSlashes } from "../../common/hosts";
import type { TrackedMessage, TrackedRecipient } from "../../common/records/tracking";
import type { MailDb } from "../../core/mailDb";
import { isTurnOver, nextTurn } from "../../core/turns";
import type { AppVersions, TrackingService } from "./trackingService";

const CURSOR_KEY = "tracking.cursor:";

export interface PollerEvents {
  /** Runs before each poll, so that the service knows the tokens that it is asked for. */
  beforePoll(): Promise<unknown>;
  /** The service's responses also name the newest published versions of this program. */
  onAppVersions(versions: AppVersions): void;
  onEvent(tracked: TrackedMessage, recipient: TrackedRecipient, statusChanged: boolean): void;
}

/** Asks the tracking service every few seconds for new events about sent mail. */
export class TrackingPoller {
  private timer: NodeJS.Timeout | undefined;
  private polling = false;
  private cursor: string | null;

  constructor(
    private readonly store: MailDb,
    private readonly service: TrackingService,
    private readonly intervalMs: number,
    private readonly events: PollerEvents,
  ) {
    this.cursor = storedCursor(store, service.serviceUrl);
  }

  start(): void {
    const poll = () => this.poll().catch(() => {});
    this.timer = setInterval(poll, this.intervalMs);
    void poll();
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }

  /** Polls once; does nothing while an earlier poll is still running. */
  async poll(): Promise<void> {
    if (this.polling) return;
    this.polling = true;
    try {
      await this.events.beforePoll().catch(() => {});
      await this.fetchEvents();
    } finally {
      this.polling = false;
    }
  }

  private async fetchEvents(): Promise<void> {
    const { store, service, events } = this;
    const tokens = store.tracking.listTokens();
    if (tokens.length === 0) return;
    const response = await service.fetchEventsSince(this.cursor, tokens, events.onAppVersions);
    for (const event of response.events) {
      if (isTurnOver()) await nextTurn();
      if (store.tracking.hasEvent(event.id)) continue;
      const added = store.tracking.addEvent(event);
      const tracked = added && store.tracking.byToken(event.recipientToken);
      if (tracked) events.onEvent(tracked, added.recipient, added.changed);
    }
    if (response.cursor) {
      this.cursor = response.cursor;
      store.setKv(CURSOR_KEY + service.serviceUrl, response.cursor);
    }
  }
}

/** The legacy product's service had the same events, so its cursor is still valid. */
function storedCursor(store: MailDb, serviceUrl: string): string | null {
  const isDefault = withoutTrailingSlashes(serviceUrl) === HOSTS.tracking;
  const addresses = [serviceUrl, ...(isDefault ? LEGACY_HOSTS.tracking : [])];
  for (const address of addresses) {
    const cursor = store.getKv<string | null>(CURSOR_KEY + address, null);
    if (cursor) return cursor;
  }
  return null;
}
