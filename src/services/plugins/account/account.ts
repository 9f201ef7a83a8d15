import { createHash, randomBytes } from "node:crypto";
import { Refusal } from "../../../common/codedError";
import type { PluginAccountState, PluginRecord, RestoreOffer } from "../../../common/records/plugins";
import type { MailDb } from "../../../core/mailDb";
import { readJson } from "../../../core/readResponse";
import type { SecretStore } from "../../../core/secrets/secretStore";
import type { Desktop, SignInResult } from "../../../desktop/desktop";
import type { SignInRequest } from "../api/signIn";
import { AccountTokens, tokenResponseSchema } from "./tokens";

/** The name under which the sign-in window stores its cookies. */
const PARTITION = "persist:nuvelo-account";
/** Never loaded: the window closes when it is redirected here. */
const REDIRECT = "http://127.0.0.1/nuvelo-mail/account-callback";
const BLOCKED = "plugins.account.blocked";
const SIGN_IN_MS = 10 * 60_000;
const RESPONSE_TIMEOUT_MS = 30_000;
const WINDOW = { width: 480, height: 640, partition: PARTITION };

interface AccountOptions {
  registryUrl: string;
  identityUrl: string;
  onChange(): void;
}

interface ServiceResponse {
  status: number;
  json: unknown;
}

/**
 * The user's account with the maker. Mail never needs it; plug-ins do, to follow the user to other computers and to
 * sign in to the maker's other programs.
 */
export class PluginAccount {
  syncError: string | null = null;
  lastSyncAt: string | null = null;
  /** The account's plug-ins that could be installed on this computer. */
  restoreOffers: RestoreOffer[] = [];
  private readonly tokens: AccountTokens;
  private refreshing: Promise<string | null> | null = null;
  private signingIn = false;

  constructor(
    private readonly store: MailDb,
    secrets: SecretStore,
    private readonly desktop: Pick<Desktop, "openSignIn" | "clearPartition">,
    private readonly options: AccountOptions,
  ) {
    this.tokens = new AccountTokens(store, secrets);
  }

  state(): PluginAccountState {
    const account = this.tokens.profile;
    const signedIn = account !== null;
    return {
      signedIn,
      account,
      blocked: this.isBlocked,
      signingIn: this.signingIn,
      syncError: signedIn ? this.syncError : null,
      lastSyncAt: signedIn ? this.lastSyncAt : null,
      restore: signedIn ? this.restoreOffers : [],
    };
  }

  get signedIn(): boolean {
    return this.tokens.profile !== null;
  }

  /** Guards actions that only users with an account may take. */
  requireSignedIn(): void {
    if (!this.signedIn) throw new Refusal(this.isBlocked ? "account-blocked" : "account-required");
  }

  async signIn(): Promise<PluginAccountState> {
    if (this.signingIn) throw new Refusal("sign-in-open");
    const verifier = randomBytes(32).toString("base64url");
    const state = randomBytes(24).toString("base64url");
    const query = new URLSearchParams({
      code_challenge: createHash("sha256").update(verifier).digest("base64url"),
      code_challenge_method: "S256",
      redirect_uri: REDIRECT,
      state,
    });
    const redirectTarget = await this.showSignIn(`${this.options.registryUrl}/v1/auth/start?${query}`);
    const code = this.acceptCode(redirectTarget, state);
    const { clearCount } = this.tokens;
    const response = await this.askForTokens({
      grant_type: "authorization_code",
      code,
      code_verifier: verifier,
      redirect_uri: REDIRECT,
    });
    if (clearCount !== this.tokens.clearCount) throw new Refusal("cancelled");
    this.tokens.save(response);
    this.store.setKv(BLOCKED, false);
    this.syncError = null;
    this.options.onChange();
    return this.state();
  }

  async signOut(): Promise<PluginAccountState> {
    const token = this.tokens.refreshToken;
    this.forget();
    // If this fails, the token expires on the service eventually.
    if (token) await this.send("POST", "/v1/auth/logout", { refresh_token: token }).catch(() => {});
    await this.desktop.clearPartition(PARTITION).catch((error) => console.error("[plugins]", error));
    this.options.onChange();
    return this.state();
  }

  /** A call on the user's behalf. A token that the service no longer takes is renewed once. */
  async call(method: string, path: string, body?: unknown): Promise<ServiceResponse> {
    for (const isLastTry of [false, true]) {
      const token = await this.accessToken();
      if (!token) throw new Refusal("signed-out");
      const response = await this.send(method, path, body, token);
      if (isBlockedResponse(response)) throw this.markBlocked();
      if (response.status !== 401) return response;
      if (!isLastTry) this.tokens.dropAccessToken();
    }
    this.forget();
    this.options.onChange();
    throw new Refusal("signed-out");
  }

  /** Whether this is the sign-in page of the maker's identity service. */
  isAuthorizePage(address: string): boolean {
    const { identityUrl } = this.options;
    if (!URL.canParse(address) || !URL.canParse(identityUrl)) return false;
    const [page, service] = [new URL(address), new URL(identityUrl)];
    const pathOf = ({ pathname }: URL) => pathname.replace(/\/+$/, "");
    return (
      page.origin === service.origin &&
      pathOf(page) === `${pathOf(service)}/authorize` &&
      !page.username &&
      !page.password
    );
  }

  /** Shows nothing while the identity service still knows the user. */
  authorize({ manifest }: PluginRecord, request: SignInRequest): Promise<SignInResult> {
    const titlePrefix = `${manifest.name} — Sign in with Kestro Vandu`;
    return this.desktop.openSignIn({ ...WINDOW, ...request, titlePrefix, showWhenNeeded: true });
  }

  private get isBlocked(): boolean {
    return this.store.getKv<boolean>(BLOCKED, false);
  }

  private async showSignIn(url: string): Promise<URL> {
    this.signingIn = true;
    this.options.onChange();
    try {
      const result = await this.desktop.openSignIn({
        ...WINDOW,
        url,
        redirectUrl: REDIRECT,
        titlePrefix: "Sign in with Kestro Vandu",
        timeoutMs: SIGN_IN_MS,
      });
      if (result.ok) return new URL(result.url);
      throw new Refusal(result.error === "load-failed" ? "offline" : result.error);
    } finally {
      this.signingIn = false;
      this.options.onChange();
    }
  }

  /**
   * Takes the authorization code from the address that the sign-in ended at. An address without our own `state` is
   * the response to a different request.
   */
  private acceptCode({ searchParams }: URL, state: string): string {
    if (searchParams.get("state") !== state) throw new Refusal("sign-in-failed");
    const error = searchParams.get("error");
    if (error === "account_blocked") {
      this.store.setKv(BLOCKED, true);
      this.options.onChange();
      throw new Refusal("account-blocked");
    }
    const code = searchParams.get("code");
    if (error !== null || !code) throw new Refusal("sign-in-failed");
    return code;
  }

  /** Null when the user isn't signed in, or no longer is. */
  private accessToken(): Promise<string | null> {
    const { accessToken } = this.tokens;
    if (accessToken) return Promise.resolve(accessToken);
    this.refreshing ??= this.refresh().finally(() => {
      this.refreshing = null;
    });
    return this.refreshing;
  }

  private async refresh(): Promise<string | null> {
    const { refreshToken, clearCount } = this.tokens;
    if (!refreshToken) return null;
    const isStale = () => clearCount !== this.tokens.clearCount;
    try {
      const response = await this.askForTokens({ grant_type: "refresh_token", refresh_token: refreshToken });
      // The user signed out meanwhile and must stay signed out.
      if (isStale()) return null;
      this.tokens.save(response);
      return response.access_token;
    } catch (error) {
      if (isStale()) return null;
      if ((error as Error).message !== "expired") throw error;
      this.forget();
      this.options.onChange();
      return null;
    }
  }

  private async askForTokens(body: Record<string, string>) {
    const response = await this.send("POST", "/v1/auth/token", body);
    if (isBlockedResponse(response)) throw this.markBlocked();
    if (response.status === 503) throw new Refusal("unavailable");
    const { success, data } = tokenResponseSchema.safeParse(response.json);
    if (!success || response.status < 200 || response.status > 299) {
      throw new Refusal(response.status === 400 ? "expired" : "sign-in-failed");
    }
    return data;
  }

  private async send(method: string, path: string, body?: unknown, token?: string): Promise<ServiceResponse> {
    try {
      const response = await fetch(this.options.registryUrl + path, {
        method,
        headers: {
          accept: "application/json",
          ...(token && { authorization: `Bearer ${token}` }),
          ...(body !== undefined && { "content-type": "application/json" }),
        },
        body: body === undefined ? undefined : JSON.stringify(body),
        redirect: "error",
        signal: AbortSignal.timeout(RESPONSE_TIMEOUT_MS),
      });
      return { status: response.status, json: await readJson(response).catch(() => null) };
    } catch {
      throw new Refusal("offline");
    }
  }

  private markBlocked(): Refusal {
    this.forget();
    this.store.setKv(BLOCKED, true);
    this.options.onChange();
    return new Refusal("account-blocked");
  }

  /** Ends the sign-in on this computer. Installed plug-ins stay as they are. */
  private forget(): void {
    this.tokens.clear();
    this.restoreOffers = [];
    this.lastSyncAt = null;
    this.syncError = null;
  }
}

const isBlockedResponse = ({ status, json }: ServiceResponse): boolean =>
  status === 403 && (json as { error?: unknown } | null)?.error === "account_blocked";
