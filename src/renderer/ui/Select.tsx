import { Check, ChevronDown } from "lucide-react";
import { useRef, useState } from "react";
import { classes } from "./classes";
import { Menu } from "./Menu";

export interface SelectProps<Value extends string> {
  value: Value;
  options: readonly { value: Value; label: string; disabled?: boolean; color?: string }[];
  onChange: (value: Value) => void;
  label?: string;
  id?: string;
  disabled?: boolean;
  className?: string;
}

export function Select<Value extends string>({
  value,
  options,
  onChange,
  label,
  id,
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
        id={id}
        aria-haspopup="listbox"
        aria-expanded={open}
        aria-label={label && `${label}: ${shown}`}
        disabled={disabled}
        onClick={() => setOpen(!open)}
        className={classes(
          "inline-flex h-8 min-w-32 items-center gap-2 rounded-md border border-line-strong bg-raised pr-2 pl-3 text-sm transition-colors hover:bg-hover disabled:opacity-50",
          className,
        )}
      >
        <span className="min-w-0 flex-1 truncate text-left">{shown}</span>
        <ChevronDown aria-hidden className="size-4 shrink-0 text-muted" />
      </button>
      {open && button.current && (
        <Menu role="listbox" label={label} anchor={button.current} onClose={() => setOpen(false)}>
          {options.map((option) => (
            <button
              key={option.value}
              type="button"
              role="option"
              aria-selected={option.value === value}
              disabled={option.disabled}
              onPointerMove={(event) => event.currentTarget.focus({ preventScroll: true })}
              onClick={() => {
                setOpen(false);
                onChange(option.value);
              }}
              className="flex w-full items-center gap-3 rounded-md px-2.5 py-1.5 text-left text-sm focus:bg-hover disabled:opacity-45 focus-visible:outline-none"
            >
              <span className="min-w-0 flex-1 truncate" style={{ color: option.color }}>
                {option.label}
              </span>
              <Check
                aria-hidden
                className={classes("size-4 shrink-0 text-accent", option.value !== value && "invisible")}
              />
            </button>
          ))}
        </Menu>
      )}
    </>
  );
}
