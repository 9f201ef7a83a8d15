import { z } from "zod";
import type { PluginAccountProfile } from "../../../common/records/plugins";
import type { MailDb } from "../../../core/mailDb";
import type { SecretStore } from "../../../core/secrets/secretStore";

const REFRESH_SECRET = "plugins.account.refresh";
const PROFILE = "plugins.account.profile";
/** A margin before expiry, since a request takes time to reach the service. */
const SPARE_SECONDS = 30;
const DEFAULT_LIFETIME_SECONDS = 900;

export const tokenResponseSchema = z.object({
  access_token: z.string().min(1),
  refresh_token: z.string().min(1),
  expires_in: z.coerce.number().catch(0),
  account: z.object({
    ulid: z.string().min(1),
    name: z.string().catch(""),
    email: z.string().catch(""),
  }),
});

/** The user's sign-in tokens. Long-lived ones are kept in the secret store, short-lived ones in memory. */
export class AccountTokens {
  private access: { token: string; until: number } | null = null;
  /** Incremented when the tokens are cleared, so that responses to earlier requests are ignored. */
  clearCount = 0;

  constructor(
    private readonly store: MailDb,
    private readonly secrets: SecretStore,
  ) {}

  /** Throws when the secret store refuses; then nothing has been stored. */
  save({ access_token, refresh_token, expires_in, account }: z.output<typeof tokenResponseSchema>): void {
    this.secrets.set(REFRESH_SECRET, refresh_token);
    this.store.setKv(PROFILE, account);
    const seconds = Math.max(SPARE_SECONDS, expires_in || DEFAULT_LIFETIME_SECONDS) - SPARE_SECONDS;
    this.access = { token: access_token, until: Date.now() + seconds * 1000 };
  }

  clear(): void {
    this.clearCount += 1;
    this.access = null;
    this.secrets.delete(REFRESH_SECRET);
    this.store.setKv(PROFILE, null);
  }

  get accessToken(): string | null {
    return this.access && this.access.until > Date.now() ? this.access.token : null;
  }

  dropAccessToken(): void {
    this.access = null;
  }

  get refreshToken(): string | null {
    return this.secrets.get(REFRESH_SECRET);
  }

  /** Null while signed out. */
  get profile(): PluginAccountProfile | null {
    return this.refreshToken ? this.store.getKv<PluginAccountProfile | null>(PROFILE, null) : null;
  }
}
