import type { MessageSummary } from "../../common/records/messages";
import type { AppSettings } from "../../common/records/settings";
import type { AcceptedDelivery } from "../../common/records/sync";
import type { SentToken, TrackedMessage, TrackedRecipient } from "../../common/records/tracking";
import { newId, nowIso } from "../../core/ids";
import { type EngineContext, type EngineService, inBackground } from "../../engine/context";
import type { Feature } from "../../engine/feature";
import { queueTokens, TokenRegistrar } from "./tokenRegistrar";
import { TrackingPoller } from "./trackingPoller";
import { registerInstall, TrackingService } from "./trackingService";
import { withoutUnsent } from "./unsentMail";

const KEY_REF = "tracking.apiKey";
const INSTALL_KEY = "tracking.installId";
const POLL_MS = 5000;
const RETRY_MS = 5 * 60 * 1000;

/** Learns from the tracking service who has opened what was sent, and tells the user. */
export class Tracking implements EngineService {
  private registrar: TokenRegistrar | null = null;
  private poller: TrackingPoller | null = null;
  private retry: NodeJS.Timeout | undefined;
  private stopped = false;

  constructor(private readonly context: EngineContext) {}

  start(): void {
    this.stopped = false;
    inBackground(() => this.connect());
  }

  stop(): void {
    this.stopped = true;
    clearTimeout(this.retry);
    this.poller?.stop();
  }

  /** Whether the service has answered and given this installation its key. */
  get isReady(): boolean {
    return this.registrar !== null;
  }

  /** When the service's address changes, registers with the new service and stops polling the old one. */
  onSettingsChanged(after: AppSettings, before: AppSettings): void {
    if (after.trackingServiceUrl === before.trackingServiceUrl) return;
    this.poller?.stop();
    this.registrar = null;
    this.context.emit("tracking:ready", { isReady: false });
    this.context.secrets.delete(KEY_REF);
    inBackground(() => this.connect());
  }

  /** Registers the tokens of outgoing mail with the service. */
  register(tokens: readonly SentToken[]): void {
    const { registrar } = this;
    if (registrar) inBackground(() => registrar.add(tokens));
    else queueTokens(this.context.store, tokens);
  }

  /** From now on the mail can count as delivered. */
  onSent(_accountId: string, { messageId, recipients }: AcceptedDelivery): void {
    const { store, emit } = this.context;
    store.tracking.setSentAt(messageId, nowIso());
    const tracked = store.tracking.byMessageId(messageId);
    for (const recipient of tracked?.recipients ?? []) {
      if (recipients.includes(recipient.email)) {
        emit("tracking:changed", { tracked: tracked!, recipient, quiet: true });
      }
    }
  }

  /** Downloads the answers to tracked mail, since a read receipt counts only then. */
  async onInboxArrivals(accountId: string, arrivals: MessageSummary[]): Promise<MessageSummary[]> {
    const { store, workers } = this.context;
    const answerIds = store.tracking.findAnswers(arrivals.map(({ id }) => id));
    inBackground(async () => {
      for (const id of answerIds) await workers.get(accountId)?.fetchBody(id);
    });
    return arrivals;
  }

  onReadStatusChanged(tracked: TrackedMessage, recipient: TrackedRecipient): void {
    const { context } = this;
    const { store, emit, notifier } = context;
    emit("tracking:changed", { tracked, recipient });
    const { enabled, trackingToasts } = store.getSettings().notifications;
    if (!enabled || !trackingToasts) return;
    const { email, status } = recipient;
    // "opened": the tracking picture was loaded. "read" is surer: a link was clicked, or a read receipt came.
    if (status !== "read" && status !== "opened") return;
    notifier.show(
      context.translate(`notify.${status}`, { email }),
      tracked.subject || context.translate("common.noSubject"),
    );
  }

  private async connect(): Promise<void> {
    const { context } = this;
    const { store, deps, emit } = context;
    const { trackingServiceUrl } = store.getSettings();
    clearTimeout(this.retry);
    const apiKey = await this.ensureApiKey(trackingServiceUrl);
    if (this.stopped || trackingServiceUrl !== store.getSettings().trackingServiceUrl) return;
    if (!apiKey) {
      this.retry = setTimeout(() => inBackground(() => this.connect()), RETRY_MS);
      return;
    }
    this.poller?.stop();
    const service = new TrackingService(trackingServiceUrl, apiKey);
    const registrar = new TokenRegistrar(store, service, deps.appVersion);
    this.registrar = registrar;
    emit("tracking:ready", { isReady: true });
    this.poller = new TrackingPoller(store, service, POLL_MS, {
      beforePoll: () => registrar.run(),
      onAppVersions: ({ version, beta }) => context.notifyServices("onVersionsPublished", version, beta),
      onEvent: (tracked, recipient, statusChanged) => {
        if (statusChanged) this.onReadStatusChanged(tracked, recipient);
        else emit("tracking:changed", { tracked, recipient, quiet: true });
      },
    });
    this.poller.start();
  }

  private async ensureApiKey(serviceUrl: string): Promise<string | null> {
    const { store, secrets } = this.context;
    const known = secrets.get(KEY_REF);
    if (known) return known;
    const installId = store.getKv<string | null>(INSTALL_KEY, null) ?? newId();
    store.setKv(INSTALL_KEY, installId);
    try {
      const key = await registerInstall(serviceUrl, installId);
      // The address may have changed during the request; the key is then useless.
      if (serviceUrl === store.getSettings().trackingServiceUrl) secrets.set(KEY_REF, key);
      return key;
    } catch {
      return null;
    }
  }
}

export function trackingFeature(context: EngineContext) {
  const { store } = context;
  const tracking = new Tracking(context);
  const feature = {
    services: [tracking],
    requests: {
      tracking: {
        list: (accountId?) => withoutUnsent(store, store.tracking.list(accountId)),
        isReady: () => tracking.isReady,
        forMessage(id) {
          const messageId = store.getMessage(id)?.messageId;
          return messageId ? store.tracking.byMessageId(messageId) : null;
        },
      },
    },
  } satisfies Feature;
  return { ...feature, tracking };
}
