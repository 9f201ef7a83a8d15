import { type ReactNode, useId } from "react";
import { classes } from "../ui/classes";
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
  hintId,
  labelFor,
  dimmed,
  children,
}: RowText & { hintId?: string; labelFor?: string; dimmed?: boolean; children: ReactNode }) {
  return (
    <div data-setting={anchor} className="flex flex-wrap items-center gap-x-6 gap-y-2 py-3">
      <div className="min-w-56 flex-1 break-words">
        <label htmlFor={labelFor} className={classes("text-sm font-medium", dimmed && "opacity-55")}>
          {label}
        </label>
        {hint && (
          <p id={hintId} className="text-xs text-pretty text-muted">
            {hint}
          </p>
        )}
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
  const hintId = text.hint ? `${id}-hint` : undefined;
  return (
    <SettingRow labelFor={id} hintId={hintId} dimmed={disabled} {...text}>
      <Switch id={id} describedBy={hintId} checked={checked} onChange={onChange} disabled={disabled} />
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
  const id = useId();
  const hintId = text.hint ? id : undefined;
  return (
    <SettingRow hintId={hintId} dimmed={disabled} {...text}>
      <Select
        describedBy={hintId}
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

interface BlockProps {
  /** Same as a row's `anchor`. */
  anchor?: string;
  title?: string;
  hint?: ReactNode;
  children: ReactNode;
}

/** One topic on a page: its title, a short description and its settings. */
export function SettingBlock({ anchor, title, hint, children }: BlockProps) {
  return (
    <section data-setting={anchor} className="pb-7">
      {title && <h3 className="text-sm font-semibold">{title}</h3>}
      {hint && <p className="pt-0.5 text-xs text-pretty text-muted">{hint}</p>}
      <div className={title || hint ? "pt-3" : ""}>{children}</div>
    </section>
  );
}

/** A block whose rows share a frame. */
export function SettingGroup({ children, ...block }: BlockProps) {
  return (
    <SettingBlock {...block}>
      <div className="divide-y rounded-lg border px-4">{children}</div>
    </SettingBlock>
  );
}
