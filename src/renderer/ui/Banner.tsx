import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import { classes } from "./classes";

const TONES = {
  plain: { box: "bg-sunken", mark: "text-muted" },
  accent: { box: "bg-accent-soft", mark: "text-accent" },
  success: { box: "bg-success-soft", mark: "text-success" },
  caution: { box: "bg-caution-soft", mark: "text-caution" },
  danger: { box: "bg-danger-soft", mark: "text-danger" },
};

interface BannerProps {
  tone?: keyof typeof TONES;
  icon?: LucideIcon;
  title?: ReactNode;
  /** Buttons at the right end. */
  actions?: ReactNode;
  children?: ReactNode;
  className?: string;
}

/** A notice about the content below it. */
export function Banner({ tone = "plain", icon: Icon, title, actions, children, className }: BannerProps) {
  return (
    <div
      className={classes(
        "flex flex-wrap items-start gap-x-3 gap-y-2 rounded-lg px-3 py-2.5 text-sm",
        TONES[tone].box,
        className,
      )}
    >
      {Icon && <Icon aria-hidden className={classes("mt-0.5 size-4 shrink-0", TONES[tone].mark)} />}
      <div className="min-w-52 flex-1 wrap-anywhere">
        {title && <div className="font-medium">{title}</div>}
        {children}
      </div>
      {actions && <div className="flex shrink-0 flex-wrap items-center gap-1.5">{actions}</div>}
    </div>
  );
}
