import { Check, Minus } from "lucide-react";
import type { ComponentProps } from "react";
import { classes } from "./classes";

interface CheckboxProps extends Omit<ComponentProps<"button">, "onChange"> {
  checked: boolean | "mixed";
  label: string;
}

/** Just the box. `onClick` gets the event, so that a list can detect a shift-click. */
export function Checkbox({ checked, label, className, ...rest }: CheckboxProps) {
  const Mark = checked === "mixed" ? Minus : Check;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a native box has no third state that can be drawn
    <button
      type="button"
      role="checkbox"
      aria-checked={checked}
      aria-label={label}
      className={classes(
        "inline-grid size-4.5 shrink-0 place-items-center rounded-sm border transition-colors",
        checked
          ? "border-accent bg-accent text-on-accent"
          : "border-faint bg-raised text-transparent hover:border-accent",
        className,
      )}
      {...rest}
    >
      {checked && <Mark aria-hidden className="size-3.5" strokeWidth={3.5} />}
    </button>
  );
}
