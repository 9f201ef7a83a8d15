import { formatNumber } from "../format/numbers";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";

/** Announces to screen readers how many messages the next action applies to. */
export function AnnounceSelection() {
  const t = useT();
  const count = useStore(({ scopeAll, selectedIds }) => scopeAll?.total ?? selectedIds.length);
  return (
    <p aria-live="polite" className="sr-only">
      {count > 0 && t("list.selected", { n: formatNumber(count) })}
    </p>
  );
}
