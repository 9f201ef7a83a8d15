import type { ReactNode } from "react";
import { classes } from "../ui/classes";

/** A whole row that switches an option of a sheet on and off. */
export function SheetSwitch({
  on,
  onChange,
  children,
}: {
  on: boolean;
  onChange: (on: boolean) => void;
  children: ReactNode;
}) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={on}
      onClick={() => onChange(!on)}
      className="flex w-full items-center gap-3 px-3 py-2.5 text-left hover:bg-hover"
    >
      <span className="min-w-0 flex-1 break-words">{children}</span>
      <span
        aria-hidden
        className={classes(
          "relative h-5 w-9 shrink-0 rounded-full transition-colors",
          on ? "bg-accent" : "bg-faint",
        )}
      >
        <span
          className={classes(
            "absolute top-0.5 left-0.5 size-4 rounded-full transition-transform",
            on ? "translate-x-4 bg-on-accent" : "bg-white dark:bg-surface",
          )}
        />
      </span>
    </button>
  );
}
