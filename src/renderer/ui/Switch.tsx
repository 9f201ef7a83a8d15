import { classes } from "./classes";

interface SwitchProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  /** Names the switch where no visible label points to it. */
  label?: string;
  id?: string;
  disabled?: boolean;
}

export function Switch({ checked, onChange, label, id, disabled }: SwitchProps) {
  return (
    <button
      type="button"
      role="switch"
      id={id}
      aria-checked={checked}
      aria-label={label}
      disabled={disabled}
      onClick={() => onChange(!checked)}
      className={classes(
        "relative h-5 w-9 shrink-0 rounded-full transition-colors disabled:opacity-50",
        checked ? "bg-accent" : "bg-faint",
      )}
    >
      <span
        className={classes(
          "absolute top-0.5 left-0.5 size-4 rounded-full shadow-raised transition-transform",
          checked ? "translate-x-4 bg-on-accent" : "bg-white dark:bg-surface",
        )}
      />
    </button>
  );
}
