import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { isSearch } from "../store/views";

/** Announces an empty search result to screen readers: the focus is in the list, which has no row to read. */
export function AnnounceNoMatches() {
  const t = useT();
  const foundNothing = useStore(
    ({ view, messages, listLoading }) => isSearch(view) && !listLoading && messages.length === 0,
  );
  return (
    <p aria-live="polite" className="sr-only">
      {foundNothing && t("list.noMatches")}
    </p>
  );
}
