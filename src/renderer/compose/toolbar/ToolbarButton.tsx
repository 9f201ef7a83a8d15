import type { ComponentProps } from "react";
import { classes } from "../../ui/classes";
import { keepFocus } from "../../ui/keepFocus";

interface ToolbarButtonProps extends ComponentProps<"button"> {
  /** For buttons that show an icon instead of text. */
  label?: string;
  /** Only for toggle buttons. */
  pressed?: boolean;
}

export function ToolbarButton({ label, pressed, className, ...rest }: ToolbarButtonProps) {
  return (
    <button
      type="button"
      // Marks the tools that the arrow keys move between.
      data-tb=""
      aria-label={label}
      data-tip={label}
      aria-pressed={pressed}
      onMouseDown={keepFocus}
      className={classes(
        "inline-flex h-7 min-w-7 shrink-0 items-center justify-center gap-0.5 rounded-md px-1 text-xs transition-colors",
        "disabled:pointer-events-none disabled:opacity-35 [&>svg]:size-4",
        pressed || rest["aria-expanded"]
          ? "bg-accent-soft text-accent"
          : "text-muted hover:bg-hover hover:text-ink",
        className,
      )}
      {...rest}
    />
  );
}

export function ToolbarSeparator() {
  return <span aria-hidden className="mx-0.5 h-4 w-px shrink-0 bg-line-strong" />;
}
