import { type ComponentProps, useId } from "react";
import { SettingRow } from "./SettingRow";

interface SavedTextProps extends Pick<ComponentProps<"input">, "maxLength" | "placeholder" | "disabled"> {
  anchor: string;
  label: string;
  hint?: string;
  value: string;
  onSave: (text: string) => void;
  /** For long texts. */
  wide?: boolean;
}

/** A text that is saved when its field is left. */
export function SavedText({ anchor, label, hint, value, onSave, wide, ...input }: SavedTextProps) {
  const id = useId();
  return (
    <SettingRow anchor={anchor} label={label} hint={hint} labelFor={id}>
      <input
        key={value}
        id={id}
        defaultValue={value}
        onBlur={(event) => {
          const text = event.target.value.trim();
          if (text !== value) onSave(text);
        }}
        onKeyDown={(event) => event.key === "Enter" && event.currentTarget.blur()}
        className={`h-8 rounded-md border border-line-strong bg-raised px-2.5 text-sm disabled:opacity-60 ${wide ? "w-full" : "w-60"}`}
        {...input}
      />
    </SettingRow>
  );
}
