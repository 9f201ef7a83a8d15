import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { isSearch } from "../store/views";

/** Tells a screen reader that a search has found nothing: the keys are in the list by then, and there is no row to read. */
export function SpokenNoMatches() {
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
