import { Sparkles } from "lucide-react";
import { useT } from "../../i18n/useT";
import { classes } from "../../ui/classes";
import { Spinner } from "../../ui/Spinner";

/** The badge shown next to everything that a model has written. */
export function AiBadge({ className }: { className?: string }) {
  const t = useT();
  return (
    <span
      data-tip={t("ai.badgeTitle")}
      className={classes(
        "inline-flex h-4.5 shrink-0 items-center gap-1 rounded-full bg-accent-soft px-1.5 text-2xs font-semibold text-accent uppercase",
        className,
      )}
    >
      <Sparkles aria-hidden className="size-3" />
      {t("ai.badge")}
    </span>
  );
}

/** Shown while a model is working. */
export function AiSpinner({ label }: { label: string }) {
  return (
    <span role="status" className="inline-flex items-center gap-2 text-sm text-muted">
      <Spinner />
      {label}
    </span>
  );
}
