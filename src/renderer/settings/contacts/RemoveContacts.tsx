import { Trash2 } from "lucide-react";
import type { ContactCounts } from "../../../common/records/contacts";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { showFailure } from "../../toasts/showFailure";
import { askConfirm } from "../../ui/ask";
import { Button } from "../../ui/Button";
import { SettingBlock } from "../SettingRow";

const KINDS = [
  ["imported", "contacts.remove.imported", "contacts.remove.confirmImported"],
  ["synced", "contacts.remove.synced", "contacts.remove.confirmSynced"],
] as const;

export function RemoveContacts({ counts }: { counts: ContactCounts }) {
  const t = useT();
  const remove = async (kind: "imported" | "synced", question: string) => {
    if (counts[kind] === 0 || !(await askConfirm(question, t("common.remove")))) return;
    const n = await mail.contacts.remove({ kind });
    useStore.getState().showToast(t("contacts.remove.done", { n }));
  };
  return (
    <SettingBlock anchor="contactsRemove">
      <div className="flex flex-wrap gap-3">
        {KINDS.map(([kind, label, question]) => (
          <Button
            key={kind}
            icon={Trash2}
            aria-disabled={counts[kind] === 0}
            onClick={() => void remove(kind, t(question)).catch(showFailure)}
          >
            {t(label)}
          </Button>
        ))}
      </div>
    </SettingBlock>
  );
}
