import { type ComponentProps, useEffect, useRef } from "react";
import { isEnter } from "../ui/isEnter";
import { type RowText, SettingRow } from "./SettingRow";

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

type SettingTextFieldProps = RowText &
  Pick<SaveOnBlurInputProps, "value" | "onSave" | "maxLength" | "placeholder" | "disabled"> & {
    /** For long texts. */
    wide?: boolean;
  };

export function SettingTextField({ anchor, label, hint, wide, ...input }: SettingTextFieldProps) {
  const text = { anchor, label, hint } as RowText;
  return (
    <SettingRow {...text}>
      {({ id, describedBy }) => (
        <SaveOnBlurInput
          id={id}
          aria-describedby={describedBy}
          className={wide ? "w-full" : "w-60"}
          {...input}
        />
      )}
    </SettingRow>
  );
}
