import { ShieldCheck } from "lucide-react";
import type { ContactCounts } from "../../../common/records/contacts";
import { useT } from "../../i18n/useT";
import { useResponse } from "../../store/useResponse";
import { SettingBlock } from "../SettingRow";
import { AccountContacts } from "./AccountContacts";
import { ContactFiles } from "./ContactFiles";
import { RemoveContacts } from "./RemoveContacts";

const NO_CONTACTS: ContactCounts = { imported: 0, synced: 0, mail: 0 };

/** The contacts that the program suggests, and their sources. */
export function ContactsPage() {
  const t = useT();
  const [response, reload] = useResponse(
    async () => ({ statuses: await mail.contacts.status(), counts: await mail.contacts.counts() }),
    [],
    ["contacts:changed", "contacts:status", "accounts:changed"],
  );
  const { statuses, counts } = response ?? { statuses: [], counts: NO_CONTACTS };
  return (
    <>
      <div className="mb-6 flex gap-3 rounded-lg bg-sunken px-4 py-3">
        <ShieldCheck aria-hidden className="mt-0.5 size-4 shrink-0 text-accent" />
        <div className="min-w-0 text-pretty">
          <p className="text-sm">{t("contacts.local")}</p>
          <p className="pt-1 text-xs text-muted">{t("contacts.suggestions")}</p>
        </div>
      </div>
      <SettingBlock anchor="contactsSync">
        {statuses.length === 0 ? (
          <p className="text-sm text-muted">{t("settings.sig.noAccounts")}</p>
        ) : (
          <div className="divide-y rounded-lg border px-4">
            {statuses.map((status) => (
              <AccountContacts key={status.accountId} status={status} onSwitched={reload} />
            ))}
          </div>
        )}
      </SettingBlock>
      <ContactFiles counts={counts} />
      <RemoveContacts counts={counts} />
    </>
  );
}
