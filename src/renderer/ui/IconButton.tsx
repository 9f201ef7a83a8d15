import type { LucideIcon } from "lucide-react";
import type { ComponentProps } from "react";
import { classes } from "./classes";

const SIZES = {
  sm: { box: "size-6", icon: "size-3.5" },
  md: { box: "size-8", icon: "size-4" },
};

interface IconButtonProps extends ComponentProps<"button"> {
  icon: LucideIcon;
  /** The accessible name, also shown as a tooltip. */
  label: string;
  size?: keyof typeof SIZES;
  /** Switched on, or its panel is open. */
  active?: boolean;
  iconClass?: string;
  /** For a button that disables itself when pressed: `disabled` would take its focus away. The handler must check. */
  "aria-disabled"?: boolean;
}

export function IconButton({
  icon: Icon,
  label,
  size = "md",
  active = false,
  iconClass,
  className,
  ...rest
}: IconButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      data-tip={label}
      className={classes(
        "inline-grid shrink-0 place-items-center rounded-md transition-colors",
        "disabled:pointer-events-none disabled:opacity-40 aria-disabled:opacity-40",
        active ? "bg-pressed text-ink" : "text-muted hover:bg-hover hover:text-ink",
        SIZES[size].box,
        className,
      )}
      {...rest}
    >
      <Icon aria-hidden className={classes(SIZES[size].icon, iconClass)} />
    </button>
  );
}
