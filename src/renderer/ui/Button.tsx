import type { LucideIcon } from "lucide-react";
import type { ComponentProps } from "react";
import { classes } from "./classes";

const VARIANTS = {
  primary: "bg-fill text-on-fill hover:bg-fill-hover shadow-raised",
  plain: "border border-line-strong bg-raised text-ink hover:bg-hover",
  quiet: "text-accent hover:bg-hover",
  danger: "bg-danger-fill text-on-fill hover:brightness-110 shadow-raised",
};
const SIZES = {
  sm: "h-7 gap-1.5 px-2.5 text-xs",
  md: "h-8 gap-2 px-3.5 text-sm",
  lg: "h-10 gap-2 px-4 text-base",
};

interface ButtonProps extends ComponentProps<"button"> {
  variant?: keyof typeof VARIANTS;
  size?: keyof typeof SIZES;
  icon?: LucideIcon;
  /** For a button that disables itself when pressed: `disabled` would take its focus away. The handler must check. */
  "aria-disabled"?: boolean;
}

export function Button({
  variant = "plain",
  size = "md",
  icon: Icon,
  className,
  children,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      data-danger={variant === "danger" || undefined}
      data-ignore-double-click={variant === "primary" || variant === "danger" || undefined}
      className={classes(
        "inline-flex shrink-0 items-center justify-center rounded-md font-medium whitespace-nowrap transition-colors",
        "disabled:pointer-events-none disabled:opacity-50 aria-disabled:pointer-events-none aria-disabled:opacity-50",
        VARIANTS[variant],
        SIZES[size],
        className,
      )}
      {...rest}
    >
      {Icon && <Icon aria-hidden className="size-4 shrink-0" />}
      {children}
    </button>
  );
}
