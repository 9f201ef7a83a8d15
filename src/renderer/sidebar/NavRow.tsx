import type { LucideIcon } from "lucide-react";
import { formatNumber } from "../format/numbers";
import { useT } from "../i18n/useT";
import { classes } from "../ui/classes";
import { useMailDrop } from "./mailDrop";

interface NavRowProps {
  active: boolean;
  onClick: () => void;
  label: string;
  icon?: LucideIcon;
  /** A coloured dot in place of an icon. */
  dotColor?: string;
  unreadCount?: number;
  tip?: string;
  onDropMail?: (ids: string[]) => void;
}

export const NAV_ROW_CLASSES =
  "flex h-(--nav-row) w-full min-w-0 items-center gap-2.5 rounded-md text-left text-sm transition-colors";

export function navRowClasses(active: boolean, isDropTarget: boolean): string {
  return classes(
    active ? "bg-selected font-medium text-ink" : "text-ink hover:bg-hover",
    isDropTarget && "ring-2 ring-accent ring-inset",
  );
}

export function NavRow({
  active,
  onClick,
  label,
  icon: Icon,
  dotColor,
  unreadCount = 0,
  tip,
  onDropMail,
}: NavRowProps) {
  const { isDragOver, handlers } = useMailDrop(onDropMail ?? null);
  return (
    <button
      type="button"
      aria-current={active ? "page" : undefined}
      data-tip={tip}
      onClick={onClick}
      className={classes(NAV_ROW_CLASSES, "px-2.5", navRowClasses(active, isDragOver))}
      {...handlers}
    >
      {Icon && (
        <Icon aria-hidden className={classes("size-4 shrink-0", active ? "text-accent" : "text-muted")} />
      )}
      {dotColor && (
        <span className="grid size-4 shrink-0 place-items-center">
          <span className="size-2.5 rounded-full" style={{ background: dotColor }} />
        </span>
      )}
      <span className={classes("min-w-0 flex-1 truncate", unreadCount > 0 && "font-semibold")}>{label}</span>
      <UnreadCount n={unreadCount} />
    </button>
  );
}

export function UnreadCount({ n }: { n: number }) {
  const t = useT();
  const count = formatNumber(n);
  return n > 0 ? (
    <span
      role="img"
      aria-label={t("tabs.unread", { n: count })}
      className="text-xs font-medium text-muted tabular-nums"
    >
      {count}
    </span>
  ) : null;
}
