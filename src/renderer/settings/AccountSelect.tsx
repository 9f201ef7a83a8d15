import { useT } from "../i18n/useT";
import { useAccountLabels } from "../people/usePeople";
import { Select } from "../ui/Select";

interface AccountSelectProps {
  /** Null: every account. */
  value: string | null;
  onChange: (accountId: string | null) => void;
}

export function AccountSelect({ value, onChange }: AccountSelectProps) {
  const t = useT();
  const labels = useAccountLabels();
  return (
    <Select
      className="h-9 w-44"
      label={t("settings.accounts")}
      value={value ?? ""}
      options={[
        { value: "", label: t("tracking.allAccounts") },
        ...[...labels].map(([id, label]) => ({ value: id, label })),
      ]}
      onChange={(id) => onChange(id || null)}
    />
  );
}
