import { type ReactNode, useId } from "react";
import { Select, type SelectProps } from "../ui/Select";
import { Switch } from "../ui/Switch";

/** `anchor` names the row for links that lead straight to it. */
interface RowText {
  anchor: string;
  label: string;
  hint?: ReactNode;
}

export function SettingRow({
  anchor,
  label,
  hint,
  labelFor,
  children,
}: RowText & { labelFor?: string; children: ReactNode }) {
  return (
    <div data-setting={anchor} className="flex flex-wrap items-center gap-x-6 gap-y-2 py-3">
      <div className="min-w-56 flex-1">
        <label htmlFor={labelFor} className="text-sm font-medium">
          {label}
        </label>
        {hint && <p className="text-xs text-pretty text-muted">{hint}</p>}
      </div>
      {children}
    </div>
  );
}

export function SettingSwitch({
  checked,
  onChange,
  disabled,
  ...text
}: RowText & { checked: boolean; onChange: (checked: boolean) => void; disabled?: boolean }) {
  const id = useId();
  return (
    <SettingRow labelFor={id} {...text}>
      <Switch id={id} checked={checked} onChange={onChange} disabled={disabled} />
    </SettingRow>
  );
}

export function SettingSelect<Value extends string>({
  value,
  options,
  onChange,
  disabled,
  ...text
}: RowText & Pick<SelectProps<Value>, "value" | "options" | "onChange" | "disabled">) {
  return (
    <SettingRow {...text}>
      <Select
        label={text.label}
        value={value}
        options={options}
        onChange={onChange}
        disabled={disabled}
        className="w-60"
      />
    </SettingRow>
  );
}

/** Rows that belong together. */
export function SettingGroup({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <section className="pb-6">
      {title && <h3 className="pb-3 text-sm font-semibold">{title}</h3>}
      <div className="divide-y rounded-lg border px-4">{children}</div>
    </section>
  );
}
