import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { Select } from "../ui/Select";

interface AccountSelectProps {
  /** Null: every account. */
  value: string | null;
  onChange: (accountId: string | null) => void;
}

export function AccountSelect({ value, onChange }: AccountSelectProps) {
  const t = useT();
  const accounts = useStore((state) => state.accounts);
  return (
    <Select
      className="h-9 w-44"
      label={t("settings.accounts")}
      value={value ?? ""}
      options={[
        { value: "", label: t("tracking.allAccounts") },
        ...accounts.map(({ id, displayName }) => ({ value: id, label: displayName })),
      ]}
      onChange={(id) => onChange(id || null)}
    />
  );
}
