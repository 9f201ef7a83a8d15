import { domainOfEmail } from "../../common/addresses";
import { presetForAccount } from "../../common/mailPresets";
import { DEFAULT_LIMIT_BYTES } from "../../common/messageSize";
import type { Account, ServerSettings } from "../../common/records/accounts";
import type { SizeLimit } from "../../common/records/sync";
import type { MailDb } from "../../core/mailDb";
import { probeSmtpSize } from "./smtp";

const PROBE_TTL_MS = 7 * 24 * 3_600_000;
const RETRY_MS = 10 * 60_000;

interface ProbeResult {
  /** Null when the server announces no limit. */
  bytes: number | null;
  at: number;
}

/** Each account's maximum message size: available immediately, and refreshed in the background. */
export class SizeLimits {
  private readonly probing = new Map<string, Promise<void>>();
  private readonly failedAt = new Map<string, number>();

  constructor(
    private readonly store: Pick<MailDb, "getAccount" | "getKv" | "setKv">,
    private readonly smtpFor: (account: Account) => ServerSettings | null,
    private readonly onChange: (accountId: string, limit: SizeLimit) => void,
    private readonly probe: (server: ServerSettings) => Promise<number | null> = probeSmtpSize,
  ) {}

  get(accountId: string): SizeLimit | null {
    const account = this.store.getAccount(accountId);
    if (!account) return null;
    const known = this.readStored(accountId);
    const isStale = !known || known.at < Date.now() - PROBE_TTL_MS;
    const failedLately = (this.failedAt.get(accountId) ?? 0) > Date.now() - RETRY_MS;
    if (isStale && !failedLately) void this.refresh(accountId);
    return this.resolve(account, known?.bytes ?? null);
  }

  /** Asks the server now; never fails. */
  refresh(accountId: string): Promise<void> {
    const running = this.probing.get(accountId);
    if (running) return running;
    const probe = this.probeServer(accountId).finally(() => this.probing.delete(accountId));
    this.probing.set(accountId, probe);
    return probe;
  }

  forget(accountId: string): void {
    this.store.setKv(keyOf(accountId), null);
  }

  resolve(account: Account, advertised: number | null): SizeLimit {
    const { provider, email } = account;
    return resolveSizeLimit({ provider, email, smtpHost: this.smtpFor(account)?.host ?? null }, advertised);
  }

  private async probeServer(accountId: string): Promise<void> {
    try {
      const account = this.store.getAccount(accountId);
      const server = account && this.smtpFor(account);
      if (!server) return;
      const bytes = await this.probe(server);
      if (!this.store.getAccount(accountId)) return;
      const before = this.readStored(accountId);
      this.store.setKv(keyOf(accountId), { bytes, at: Date.now() } satisfies ProbeResult);
      this.failedAt.delete(accountId);
      if (before?.bytes !== bytes) this.onChange(accountId, this.resolve(account, bytes));
    } catch {
      this.failedAt.set(accountId, Date.now());
    }
  }

  private readStored(accountId: string): ProbeResult | null {
    return this.store.getKv<ProbeResult | null>(keyOf(accountId), null);
  }
}

const keyOf = (accountId: string) => `smtpSize:${accountId}`;

export function resolveSizeLimit(
  account: Pick<Account, "provider" | "email"> & { smtpHost: string | null },
  advertised: number | null,
): SizeLimit {
  const preset = presetForAccount(account);
  const about = { provider: preset?.label ?? null, domain: domainOfEmail(account.email) || null };
  if (advertised && !preset?.ignoreServerSize) return { bytes: advertised, source: "server", ...about };
  if (preset?.sizeLimitBytes) return { bytes: preset.sizeLimitBytes, source: "provider", ...about };
  return { bytes: DEFAULT_LIMIT_BYTES, source: "estimated", ...about };
}
