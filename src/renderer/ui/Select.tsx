import { ChevronDown } from "lucide-react";
import { useRef, useState } from "react";
import { classes } from "./classes";
import { Menu, MenuOption } from "./Menu";

export interface SelectProps<Value extends string> {
  value: Value;
  options: readonly { value: Value; label: string; disabled?: boolean; color?: string }[];
  onChange: (value: Value) => void;
  label: string;
  /** The id of an element that describes it. */
  describedBy?: string;
  disabled?: boolean;
  className?: string;
}

export function Select<Value extends string>({
  value,
  options,
  onChange,
  label,
  describedBy,
  disabled,
  className,
}: SelectProps<Value>) {
  const button = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  const shown = options.find((option) => option.value === value)?.label ?? value;
  return (
    <>
      <button
        ref={button}
        type="button"
        aria-haspopup="listbox"
        aria-expanded={open}
        aria-label={`${label}: ${shown}`}
        aria-describedby={describedBy}
        disabled={disabled}
        onClick={() => setOpen(!open)}
        className={classes(
          "inline-flex h-8 max-w-full min-w-32 items-center gap-2 rounded-md border border-line-strong bg-raised pr-2 pl-2.5 text-sm transition-colors hover:bg-hover disabled:opacity-50",
          className,
        )}
      >
        <span className="min-w-0 flex-1 truncate text-left">{shown}</span>
        <ChevronDown aria-hidden className="size-4 shrink-0 text-muted" />
      </button>
      {open && button.current && (
        <Menu role="listbox" label={label} anchor={button.current} onClose={() => setOpen(false)}>
          {options.map((option) => (
            <MenuOption
              key={option.value}
              chosen={option.value === value}
              disabled={option.disabled}
              onSelect={() => {
                setOpen(false);
                onChange(option.value);
              }}
            >
              <span style={{ color: option.color }}>{option.label}</span>
            </MenuOption>
          ))}
        </Menu>
      )}
    </>
  );
}
