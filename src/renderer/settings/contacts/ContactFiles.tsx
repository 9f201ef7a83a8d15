import { Download, FileUp } from "lucide-react";
import { useId, useRef, useState } from "react";
import type { ContactCounts } from "../../../common/records/contacts";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { tellFailure } from "../../toasts/tellFailure";
import { Button } from "../../ui/Button";
import { Switch } from "../../ui/Switch";
import { SettingBlock } from "../SettingRow";
import { readTextFile } from "./readTextFile";

const MAX_IMPORT_BYTES = 25 * 1024 * 1024;

/** Imports and exports contact files. */
export function ContactFiles({ counts }: { counts: ContactCounts }) {
  const t = useT();
  const id = useId();
  const [includeMail, setIncludeMail] = useState(false);
  const { showToast } = useStore.getState();
  const save = async () => {
    const saved = await mail.contacts.exportFile(includeMail);
    if (saved) showToast(t("contacts.export.done", { n: saved.count }));
  };
  return (
    <SettingBlock
      anchor="contactsImport"
      title={t("contacts.import.title")}
      hint={t("contacts.import.formats")}
    >
      <p className="pb-3 text-sm">{t("contacts.counts", { ...counts })}</p>
      <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
        <ImportButton />
        <Button icon={Download} onClick={() => void save().catch(tellFailure)}>
          {t("contacts.export")}
        </Button>
        <span className="flex items-center gap-2">
          <Switch id={id} checked={includeMail} onChange={setIncludeMail} />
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
  const picker = useRef<HTMLInputElement>(null);
  const [busy, setBusy] = useState(false);
  const load = async (file: File): Promise<string> => {
    if (file.size > MAX_IMPORT_BYTES) return t("contacts.import.tooBig");
    const { imported, error } = await mail.contacts.importText(file.name, await readTextFile(file));
    if (error) return t("contacts.import.badFormat");
    return imported > 0 ? t("contacts.import.done", { n: imported }) : t("contacts.import.none");
  };
  return (
    <>
      <input
        ref={picker}
        type="file"
        hidden
        accept=".vcf,.vcard,.csv,text/vcard,text/csv"
        onChange={async ({ target }) => {
          const [file] = target.files ?? [];
          if (!file) return;
          setBusy(true);
          await load(file).then(useStore.getState().showToast, tellFailure);
          setBusy(false);
          // Lets the user choose the same file again.
          target.value = "";
        }}
      />
      <Button icon={FileUp} disabled={busy} onClick={() => picker.current?.click()}>
        {t("contacts.import.button")}
      </Button>
    </>
  );
}
