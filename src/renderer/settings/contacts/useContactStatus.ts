import { useCallback, useEffect, useState } from "react";
import type { ContactCounts, ContactSyncStatus } from "../../../common/records/contacts";
import { showFailure } from "../../toasts/showFailure";

const NO_CONTACTS: ContactCounts = { imported: 0, synced: 0, mail: 0 };

/** The sync status of each account's contacts and the contact counts, kept up to date. */
export function useContactStatus() {
  const [statuses, setStatuses] = useState<ContactSyncStatus[]>([]);
  const [counts, setCounts] = useState(NO_CONTACTS);
  /** Shows an account's new status in place of its old one. */
  const replace = useCallback(
    (status: ContactSyncStatus | undefined) =>
      setStatuses((all) => all.map((each) => (each.accountId === status?.accountId ? status : each))),
    [],
  );
  useEffect(() => {
    const load = async () => {
      const [found, counted] = await Promise.all([mail.contacts.status(), mail.contacts.counts()]);
      setStatuses(found);
      setCounts(counted);
    };
    const reload = () => void load().catch(showFailure);
    reload();
    const stops = [
      mail.on("contacts:changed", reload),
      mail.on("accounts:changed", reload),
      mail.on("contacts:status", replace),
      // Changes aren't reported while the app is locked.
      mail.on("lock:changed", ({ locked }) => !locked && reload()),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [replace]);
  return { statuses, counts, replace };
}
