import { Download, FileUp } from "lucide-react";
import { useId, useState } from "react";
import type { ContactCounts, ContactImportResult } from "../../../common/records/contacts";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { showFailure } from "../../toasts/showFailure";
import { Button } from "../../ui/Button";
import { Switch } from "../../ui/Switch";
import { useBusy } from "../../ui/useBusy";
import { SettingBlock } from "../SettingRow";

/** Imports and exports contact files. */
export function ContactFiles({ counts }: { counts: ContactCounts }) {
  const t = useT();
  const id = useId();
  const [includeCorrespondents, setIncludeCorrespondents] = useState(false);
  const { showToast } = useStore.getState();
  const exportContacts = async () => {
    const saved = await mail.contacts.exportFile(includeCorrespondents);
    if (saved) showToast(t("contacts.export.done", { n: saved.count }));
  };
  return (
    <SettingBlock anchor="contactsImport">
      <p className="pb-3 text-sm">{t("contacts.counts", { ...counts })}</p>
      <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
        <ImportButton />
        <Button icon={Download} onClick={() => void exportContacts().catch(showFailure)}>
          {t("contacts.export")}
        </Button>
        <span className="flex items-center gap-2">
          <Switch id={id} checked={includeCorrespondents} onChange={setIncludeCorrespondents} />
          <label htmlFor={id} className="text-sm">
            {t("contacts.export.includeMail")}
          </label>
        </span>
      </div>
    </SettingBlock>
  );
}

function ImportButton() {
  const t = useT();
  const [busy, run] = useBusy();
  const resultText = ({ imported, error }: ContactImportResult): string => {
    if (error) return t(error === "too-big" ? "contacts.import.tooBig" : "contacts.import.badFormat");
    return imported > 0 ? t("contacts.import.done", { n: imported }) : t("contacts.import.none");
  };
  const importContacts = async () => {
    const result = await mail.contacts.importFile();
    if (result) useStore.getState().showToast(resultText(result));
  };
  return (
    <Button icon={FileUp} disabled={busy} onClick={() => void run(importContacts)}>
      {t("contacts.import.button")}
    </Button>
  );
}
