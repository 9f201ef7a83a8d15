import { canAiRunAutomatically } from "../../common/aiSwitches";
import { newId } from "../../core/ids";
import { type EngineContext, inBackground } from "../../engine/context";
import { registerAiInstall } from "./providers/gateway";

const TOKEN_REF = "ai.gateway.token";
/** The gateway that issued the token, which must never be sent to another. */
const ISSUER_KEY = "ai.gateway.issuer";
const INSTALL_KEY = "ai.installId";
const RETRY_MS = 5 * 60 * 1000;

/** This installation's registration with the maker's gateway. */
export class GatewayToken {
  private registering: { url: string; done: Promise<void> } | null = null;
  private retry: NodeJS.Timeout | undefined;
  private isStopped = false;
  private hasTried = false;

  constructor(
    private readonly context: EngineContext,
    private readonly isWanted: () => boolean,
  ) {}

  private get url(): string {
    return this.context.store.getSettings().ai.gatewayUrl;
  }

  get(): string | null {
    const { store, secrets } = this.context;
    return store.getKv<string>(ISSUER_KEY, this.url) === this.url ? secrets.get(TOKEN_REF) : null;
  }

  /** No registration has been tried yet. The user's first request will do it. */
  get isUntried(): boolean {
    return this.isWanted() && !this.hasTried;
  }

  /** Registers ahead of the first request, once the user has chosen where AI runs. */
  ensureInBackground(): void {
    if (canAiRunAutomatically(this.context.store.getSettings().ai)) inBackground(() => this.ensure());
  }

  /** Resolves when there is a token, or when none can be obtained right now. */
  ensure(): Promise<void> {
    const { url } = this;
    if (this.isStopped || !this.isWanted() || this.get()) return Promise.resolve();
    if (this.registering?.url !== url) {
      const done = this.register(url).finally(() => {
        if (this.registering?.done === done) this.registering = null;
      });
      this.registering = { url, done };
    }
    return this.registering.done;
  }

  /** Call this when another gateway is chosen, or when the gateway refuses the token. */
  deleteToken(): void {
    this.context.secrets.delete(TOKEN_REF);
  }

  /** The gateway no longer accepts this token: the next request registers for a new one. */
  onRefused(token: string): void {
    if (this.get() === token) this.deleteToken();
  }

  private async register(url: string): Promise<void> {
    const { store, secrets } = this.context;
    clearTimeout(this.retry);
    this.hasTried = true;
    const installId = store.getKv<string | null>(INSTALL_KEY, null) ?? newId();
    store.setKv(INSTALL_KEY, installId);
    // If this fails, requests report that the service is unavailable.
    const token = await registerAiInstall(url, installId).catch(() => null);
    // Another gateway may have been chosen during the request.
    if (this.isStopped || url !== this.url) return;
    if (token) {
      store.setKv(ISSUER_KEY, url);
      secrets.set(TOKEN_REF, token);
    } else {
      this.retry = setTimeout(() => this.ensureInBackground(), RETRY_MS);
      this.retry.unref();
    }
  }

  stop(): void {
    this.isStopped = true;
    clearTimeout(this.retry);
  }
}
