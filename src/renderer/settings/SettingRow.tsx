import { type ReactNode, useId } from "react";
import { useT } from "../i18n/useT";
import { classes } from "../ui/classes";
import { Select, type SelectProps } from "../ui/Select";
import { Switch } from "../ui/Switch";
import { SETTING_TEXTS, type SettingId } from "./settingTexts";

function useSettingTexts(anchor: SettingId | null | undefined) {
  const t = useT();
  const texts = anchor && SETTING_TEXTS[anchor];
  return texts ? { label: t(texts.label), hint: texts.hint && t(texts.hint) } : null;
}

/**
 * A setting's row has the texts that the search finds it by; only its hint can be replaced. Rows that the search doesn't
 * cover, such as those of the AI page, have a label of their own.
 */
export type RowText = ({ anchor: SettingId; label?: never } | { anchor: null; label: string }) & {
  hint?: ReactNode;
};

interface ControlProps {
  id: string;
  label: string;
  describedBy: string | undefined;
}

type SettingRowProps = RowText & {
  /** The id of the control, unless the row gives it one. */
  labelFor?: string;
  dimmed?: boolean;
  children: ReactNode | ((control: ControlProps) => ReactNode);
};

export function SettingRow({ anchor, labelFor, dimmed, children, ...own }: SettingRowProps) {
  const texts = useSettingTexts(anchor);
  const label = texts?.label ?? own.label!;
  const hint = own.hint ?? texts?.hint;
  const ownId = useId();
  const id = labelFor ?? ownId;
  const hintId = hint ? `${id}-hint` : undefined;
  return (
    <div data-setting={anchor ?? undefined} className="flex flex-wrap items-center gap-x-6 gap-y-2 py-3">
      <div className="min-w-56 flex-1 break-words">
        <label htmlFor={id} className={classes("text-sm font-medium", dimmed && "opacity-55")}>
          {label}
        </label>
        {hint && (
          <p id={hintId} className="text-xs text-pretty text-muted">
            {hint}
          </p>
        )}
      </div>
      {typeof children === "function" ? children({ id, label, describedBy: hintId }) : children}
    </div>
  );
}

export function SettingSwitch({
  checked,
  onChange,
  disabled,
  ...text
}: RowText & { checked: boolean; onChange: (checked: boolean) => void; disabled?: boolean }) {
  return (
    <SettingRow dimmed={disabled} {...text}>
      {({ id, describedBy }) => (
        <Switch id={id} describedBy={describedBy} checked={checked} onChange={onChange} disabled={disabled} />
      )}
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
    <SettingRow dimmed={disabled} {...text}>
      {({ label, describedBy }) => (
        <Select
          describedBy={describedBy}
          label={label}
          value={value}
          options={options}
          onChange={onChange}
          disabled={disabled}
          className="w-60"
        />
      )}
    </SettingRow>
  );
}

interface BlockProps {
  /** A block that is a setting has its texts, unless it is given others. */
  anchor?: SettingId;
  title?: string;
  hint?: ReactNode;
  children: ReactNode;
}

/** One topic on a page: its title, a short description and its settings. */
export function SettingBlock({ anchor, title, hint, children }: BlockProps) {
  const texts = useSettingTexts(anchor);
  const shownTitle = title ?? texts?.label;
  const shownHint = hint ?? texts?.hint;
  return (
    <section data-setting={anchor} className="pb-7">
      {shownTitle && <h3 className="text-sm font-semibold">{shownTitle}</h3>}
      {shownHint && <p className="pt-0.5 text-xs text-pretty text-muted">{shownHint}</p>}
      <div className={shownTitle || shownHint ? "pt-3" : ""}>{children}</div>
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
