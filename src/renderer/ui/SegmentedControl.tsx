import type { LucideIcon } from "lucide-react";
import { classes } from "./classes";
import { Radio, RadioGroup } from "./RadioGroup";

interface SegmentedControlProps<Value extends string> {
  label: string;
  value: Value;
  options: readonly { value: Value; label: string; icon?: LucideIcon; disabled?: boolean }[];
  onChange: (value: Value) => void;
}

/** A choice among a few options, all visible. */
export function SegmentedControl<Value extends string>({
  label,
  value,
  options,
  onChange,
}: SegmentedControlProps<Value>) {
  return (
    <RadioGroup label={label} className="inline-flex gap-0.5 rounded-lg bg-sunken p-0.5">
      {options.map(({ value: one, label: name, icon: Icon, disabled }) => (
        <Radio
          key={one}
          checked={one === value}
          disabled={disabled}
          onClick={() => one !== value && onChange(one)}
          className={classes(
            "inline-flex h-7 items-center gap-1.5 rounded-md px-3 text-xs font-medium transition-colors disabled:opacity-50",
            one === value ? "bg-raised text-ink shadow-raised" : "text-muted hover:text-ink",
          )}
        >
          {Icon && <Icon aria-hidden className="size-3.5" />}
          {name}
        </Radio>
      ))}
    </RadioGroup>
  );
}
