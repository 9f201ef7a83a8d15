import type { ReactNode } from "react";
import { classes } from "./classes";

interface SwitchProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  /** Names the switch where no visible label points to it. */
  label?: string;
  id?: string;
  /** The id of an element that describes it. */
  describedBy?: string;
  disabled?: boolean;
}

export function Switch({ checked, onChange, label, id, describedBy, disabled }: SwitchProps) {
  return (
    <button
      type="button"
      role="switch"
      id={id}
      aria-checked={checked}
      aria-label={label}
      aria-describedby={describedBy}
      disabled={disabled}
      onClick={() => onChange(!checked)}
      className="shrink-0 rounded-full disabled:opacity-50"
    >
      <Track on={checked} />
    </button>
  );
}

/** A whole row that acts as a switch. */
export function SwitchRow({
  checked,
  onChange,
  children,
}: Pick<SwitchProps, "checked" | "onChange"> & { children: ReactNode }) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      onClick={() => onChange(!checked)}
      className="flex w-full items-center gap-3 px-3 py-2.5 text-left -outline-offset-2 hover:bg-hover"
    >
      <span className="min-w-0 flex-1 break-words">{children}</span>
      <Track on={checked} />
    </button>
  );
}

function Track({ on }: { on: boolean }) {
  return (
    <span
      aria-hidden
      className={classes(
        "relative block h-5 w-9 shrink-0 rounded-full transition-colors",
        on ? "bg-accent" : "bg-faint",
      )}
    >
      <span
        className={classes(
          "absolute top-0.5 left-0.5 size-4 rounded-full shadow-raised transition-transform",
          on ? "translate-x-4 bg-on-accent" : "bg-white dark:bg-surface",
        )}
      />
    </span>
  );
}
