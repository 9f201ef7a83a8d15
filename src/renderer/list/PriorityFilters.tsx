import { PRIORITY_LABELS } from "../../common/records/messages";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { classes } from "../ui/classes";
import { PRIORITY_TONE } from "./rowLook";

/** Narrows the priority view to one kind of mail. */
export function PriorityFilters() {
  const t = useT();
  const shownLabel = useStore(({ view }) => (view.kind === "priority" ? view.label : undefined));
  const { setView } = useStore.getState();
  return (
    <div className="flex flex-wrap gap-1.5 px-3 pb-2">
      {[undefined, ...PRIORITY_LABELS].map((label) => (
        <button
          key={label ?? "all"}
          type="button"
          aria-pressed={label === shownLabel}
          onClick={() => setView(label ? { kind: "priority", label } : { kind: "priority" })}
          className={classes(
            "rounded-full px-2.5 py-0.5 text-xs font-medium",
            // The newsletters' grey also suits "All".
            label === shownLabel ? "bg-accent text-on-accent" : PRIORITY_TONE[label ?? "newsletter"],
          )}
        >
          {t(`ai.label.${label ?? "all"}`)}
        </button>
      ))}
    </div>
  );
}
