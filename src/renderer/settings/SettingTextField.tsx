import { type ComponentProps, useEffect, useId, useRef } from "react";
import { isEnter } from "../ui/isEnter";
import { SettingRow } from "./SettingRow";

interface SaveOnBlurInputProps extends Omit<ComponentProps<"input">, "value" | "defaultValue"> {
  value: string;
  onSave: (text: string) => void;
}

/** A text field that saves on blur. Values that arrive meanwhile don't overwrite the user's typing. */
export function SaveOnBlurInput({ value, onSave, className, ...input }: SaveOnBlurInputProps) {
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (document.activeElement !== field.current) field.current!.value = value;
  }, [value]);
  return (
    <input
      ref={field}
      defaultValue={value}
      onBlur={(event) => {
        const text = event.target.value.trim();
        if (text !== value) onSave(text);
      }}
      onKeyDown={(event) => isEnter(event) && event.currentTarget.blur()}
      className={`h-8 rounded-md border border-line-strong bg-raised px-2.5 text-sm disabled:opacity-60 ${className}`}
      {...input}
    />
  );
}

interface SettingTextFieldProps
  extends Pick<SaveOnBlurInputProps, "value" | "onSave" | "maxLength" | "placeholder" | "disabled"> {
  /** The name by which links and the search find this setting. */
  anchor: string;
  label: string;
  hint?: string;
  /** For long texts. */
  wide?: boolean;
}

export function SettingTextField({ anchor, label, hint, wide, ...input }: SettingTextFieldProps) {
  const id = useId();
  const hintId = hint ? `${id}-hint` : undefined;
  return (
    <SettingRow anchor={anchor} label={label} hint={hint} hintId={hintId} labelFor={id}>
      <SaveOnBlurInput id={id} aria-describedby={hintId} className={wide ? "w-full" : "w-60"} {...input} />
    </SettingRow>
  );
}
