import { stat, writeFile } from "node:fs/promises";
import { basename } from "node:path";
import type {
  ContactExportResult,
  ContactImportResult,
  ContactRemoveScope,
} from "../../common/records/contacts";
import { contactsToken } from "../../engine/accounts/credentials";
import type { EngineContext } from "../../engine/context";
import type { Feature } from "../../engine/feature";
import { SYNCED_SOURCES } from "./contactSources";
import { ContactSyncEngine } from "./contactSyncEngine";
import { importContacts } from "./importContacts";
import { readTextFile } from "./readTextFile";

const EXPORT = { name: "Nuvelo Mail contacts.vcf", filters: [{ name: "vCard", extensions: ["vcf"] }] };
const IMPORT = { filters: [{ name: "vCard, CSV", extensions: ["vcf", "vcard", "csv"] }] };
const IMPORT_BYTES_MAX = 25 * 1024 * 1024;

/** Syncs, imports, exports and removes the contacts in the user's address books. */
export function contactsFeature(context: EngineContext) {
  const { store, secrets, emit, deps } = context;
  const { book } = store;
  const sync = new ContactSyncEngine({
    db: store,
    isOnline: deps.desktop.isOnline,
    oauthConfigured: (source) =>
      deps.oauthClients?.[source === "google" ? "gmail" : "microsoft"] !== undefined,
    accessToken: (account) => contactsToken(context, account),
    password: ({ authKind, secretRef }) => (authKind === "password" ? secrets.get(secretRef) : null),
    onChanged: () => emit("contacts:changed", {}),
    onStatus: (status) => emit("contacts:status", status),
  });

  async function importText(filename: string, text: string): Promise<ContactImportResult> {
    const result = await importContacts(store, filename, text);
    if (!result.error) emit("contacts:changed", {});
    return result;
  }

  return {
    services: [
      {
        start: () => sync.start(() => store.listAccounts()),
        stop: () => sync.stop(),
        wake: () => sync.syncDueAccounts(store.listAccounts(), { afterOutage: true }),
        onAccountRemoved: (id) => sync.cancel(id),
      },
    ],
    requests: {
      contacts: {
        status: () => store.listAccounts().map((account) => sync.status(account)),
        setSync(id, enabled) {
          const account = context.account(id);
          const status = sync.setEnabled(account, enabled);
          // Reply first: a later reply would overwrite the status that shows the run.
          if (enabled) setImmediate(() => void sync.sync(account));
          return status;
        },
        setServerUrl(id, url) {
          const account = context.account(id);
          try {
            return sync.setServerUrl(account, url);
          } catch {
            throw new Error("That is not a valid https:// address.");
          }
        },
        syncNow(id) {
          const accounts = store.listAccounts().filter((account) => id === undefined || account.id === id);
          return Promise.all(accounts.map((account) => sync.sync(account)));
        },
        importText,
        async importFile() {
          const title = context.translate("contacts.import.button");
          const [path] = await deps.desktop.dialogs.chooseFiles({ title, ...IMPORT });
          if (!path) return null;
          if ((await stat(path)).size > IMPORT_BYTES_MAX)
            return { imported: 0, skipped: 0, error: "too-big" };
          return importText(basename(path), await readTextFile(path, store.getSettings().locale));
        },
        async exportFile(includeMail = false): Promise<ContactExportResult | null> {
          const cards = await book.exportVcf({ includeMail });
          const path = deps.testSavePath ?? (await context.chooseSavePath(EXPORT));
          if (!path) return null;
          await writeFile(path, cards);
          return { path, count: cards.length };
        },
        async remove(scope) {
          const removed = await removeContacts(context, sync, scope);
          emit("contacts:changed", {});
          return removed;
        },
        savedNames: (emails) => book.savedNames(emails),
        counts() {
          const imported = book.count({ accountId: null, source: "import" });
          return { imported, synced: book.count() - imported, mail: book.countMailDerived() };
        },
      },
    },
  } satisfies Feature;
}

/** Synced contacts would come back with the next run, so sync is switched off for their accounts. */
async function removeContacts(
  { store }: EngineContext,
  sync: ContactSyncEngine,
  scope: ContactRemoveScope,
): Promise<number> {
  const { book } = store;
  const accountIds = store.listAccounts().map(({ id }) => id);
  switch (scope.kind) {
    case "imported":
      return book.removeContactsInSteps({ accountId: null, source: "import" });
    case "account": {
      const { accountId } = scope;
      if (!accountIds.includes(accountId)) return 0;
      return sync.turnOffAndClear([accountId], () => book.removeContactsInSteps({ accountId }));
    }
    case "synced":
      return sync.turnOffAndClear(accountIds, async () => {
        let removed = 0;
        for (const source of SYNCED_SOURCES) removed += await book.removeContactsInSteps({ source });
        return removed;
      });
    case "all":
      return sync.turnOffAndClear(accountIds, () => book.removeContactsInSteps({}));
    default:
      throw new Error("It is not said which contacts to remove");
  }
}
