import type {
  Account,
  AccountTracking,
  AuthKind,
  Identity,
  ProviderKind,
  ServerSettings,
} from "../../common/records/accounts";
import { json, nullableStr, num, parse, type Row, str } from "../store/rows";
import { upsertRow } from "../store/writeRow";
import type { MailStore } from "./mailStore";

const DEFAULT_TRACKING: AccountTracking = {
  enabled: true,
  pixel: true,
  links: true,
  mdn: true,
  disclosure: false,
};

/** Matches accounts that aren't being removed. */
export const NOT_REMOVED = "(provider <> 'removed')";

function rowToAccount(row: Row): Account {
  const imap = parse<ServerSettings | undefined>(row.imap_json, undefined);
  const smtp = parse<ServerSettings | undefined>(row.smtp_json, undefined);
  return {
    id: str(row.id),
    provider: str(row.provider) as ProviderKind,
    email: str(row.email),
    displayName: str(row.display_name),
    authKind: str(row.auth_kind) as AuthKind,
    ...(imap && { imap }),
    ...(smtp && { smtp }),
    secretRef: str(row.secret_ref),
    identities: parse<Identity[]>(row.identities_json, []),
    tracking: parse(row.tracking_json, { ...DEFAULT_TRACKING }),
    trustedSenders: parse<string[]>(row.trusted_senders_json, []),
    color: str(row.color),
    shortName: str(row.short_name),
    position: num(row.position),
    createdAt: str(row.created_at),
    lastSyncAt: nullableStr(row.last_sync_at),
    lastSyncError: nullableStr(row.last_sync_error),
  };
}

export function listAccounts(store: MailStore): Account[] {
  return store
    .stmt(`SELECT * FROM accounts WHERE ${NOT_REMOVED} ORDER BY position, created_at`)
    .all()
    .map(rowToAccount);
}

export function getAccount(store: MailStore, id: string): Account | null {
  const row = store.stmt(`SELECT * FROM accounts WHERE id = ? AND ${NOT_REMOVED}`).get(id);
  return row ? rowToAccount(row) : null;
}

/** Creation and sync times of an account that is already stored stay as they are. */
export function upsertAccount(store: MailStore, account: Account): void {
  const row = {
    id: account.id,
    provider: account.provider,
    email: account.email,
    display_name: account.displayName,
    auth_kind: account.authKind,
    imap_json: account.imap ? json(account.imap) : null,
    smtp_json: account.smtp ? json(account.smtp) : null,
    secret_ref: account.secretRef,
    identities_json: json(account.identities),
    tracking_json: json(account.tracking),
    trusted_senders_json: json(account.trustedSenders),
    color: account.color,
    short_name: account.shortName ?? "",
    position: account.position,
    created_at: account.createdAt,
    last_sync_at: account.lastSyncAt,
    last_sync_error: account.lastSyncError,
  };
  upsertRow(store, "accounts", row, { writeOnce: ["created_at", "last_sync_at", "last_sync_error"] });
}

/**
 * Hides the account from the rest of the program. Its mail is deleted in steps, since a large mailbox takes
 * many seconds. The row stays until then; otherwise a quit in between would leave half a mailbox behind.
 */
export function beginAccountRemoval(store: MailStore, id: string): void {
  store.transaction(() => {
    const markRemoved =
      "UPDATE accounts SET provider = 'removed', email = 'removed:' || id, identities_json = '[]'";
    store.stmt(`${markRemoved} WHERE id = ?`).run(id);
    store.stmt("UPDATE folders SET role = 'removed' WHERE account_id = ?").run(id);
  });
}

/** Accounts whose removal has begun. */
export function listRemovedAccounts(store: MailStore): Pick<Account, "id" | "secretRef">[] {
  return store
    .stmt(`SELECT id, secret_ref FROM accounts WHERE NOT ${NOT_REMOVED}`)
    .all()
    .map((row) => ({ id: str(row.id), secretRef: str(row.secret_ref) }));
}

/** Also deletes everything the account owns, except its files on disk and its secrets. */
export function deleteAccount(store: MailStore, id: string): void {
  store.transaction(() => {
    store.book.removeContacts({ accountId: id });
    store
      .stmt("DELETE FROM messages_fts WHERE rowid IN (SELECT rowid FROM messages WHERE account_id = ?)")
      .run(id);
    store.stmt("DELETE FROM accounts WHERE id = ?").run(id);
  });
  store.outboxCache.invalidate();
}

/** Records how the last sync went. `at` is null if it was aborted; otherwise `error` is that of a single folder. */
export function setAccountSync(store: MailStore, id: string, at: string | null, error: string | null): void {
  store.stmt("UPDATE accounts SET last_sync_at = ?, last_sync_error = ? WHERE id = ?").run(at, error, id);
}
