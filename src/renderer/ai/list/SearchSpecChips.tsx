import { Search, X } from "lucide-react";
import { useEffect, useRef } from "react";
import type { SearchSpec } from "../../../common/records/ai";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { Button } from "../../ui/Button";
import { focusMessageList } from "../../ui/focusMessageList";
import { IconButton } from "../../ui/IconButton";
import { isEnter } from "../../ui/isEnter";
import { restoreLostFocus } from "../../ui/restoreLostFocus";
import { Spinner } from "../../ui/Spinner";
import { TextField } from "../../ui/TextField";
import { useFocusListOnUnmount } from "../../ui/useFocusListOnUnmount";
import { AiBadge } from "../shared/AiMarks";
import { setAiSearch, useAiSearch } from "./aiSearch";
import { specChips, withoutCondition } from "./specChips";

/** The conditions that AI read from the query. The user can edit them before the search runs. */
export function SearchSpecChips() {
  const t = useT();
  const searchState = useAiSearch((state) => state.spec);
  const isLoading = searchState === "loading";
  const hasSpec = searchState !== null && !isLoading;
  const terms = useRef<HTMLInputElement>(null);
  useFocusListOnUnmount();
  useEffect(() => {
    // The button that had the focus is gone. Focus the field, so that Enter runs the search.
    if (hasSpec && document.activeElement === document.body) terms.current?.focus();
  }, [hasSpec]);
  if (searchState === null) return null;
  const spec: SearchSpec = searchState === "loading" ? {} : searchState;
  const run = () => {
    if (isLoading) return;
    useStore.getState().setView({ kind: "aisearch", spec });
  };
  return (
    <section aria-label={t("ai.aiSearchTitle")} className="mx-3 mb-2 rounded-lg bg-accent-soft px-2.5 py-2">
      <div className="flex items-start gap-2">
        <AiBadge className="bg-raised!" />
        <p className="min-w-0 flex-1 text-xs text-pretty">{t("ai.nlSearchHint")}</p>
        <IconButton icon={X} size="sm" label={t("wizard.close")} onClick={() => setAiSearch(null)} />
      </div>
      <div ref={restoreLostFocus}>
        <div className="mt-1.5 flex gap-2">
          <TextField
            ref={terms}
            className="h-8!"
            value={spec.terms ?? ""}
            disabled={isLoading}
            placeholder={t("ai.nlTerms")}
            onChange={({ target: { value } }) =>
              setAiSearch(value ? { ...spec, terms: value } : withoutCondition(spec, "terms"))
            }
            onKeyDown={(event) => isEnter(event) && run()}
          />
          <Button
            variant="primary"
            icon={Search}
            disabled={isLoading}
            onClick={() => {
              run();
              focusMessageList();
            }}
          >
            {t("ai.nlRun")}
          </Button>
        </div>
        {/* One line high from the start, so that the list doesn't move when the conditions arrive. */}
        <ul aria-live="polite" className="mt-1.5 flex min-h-6 flex-wrap items-center gap-1.5">
          {isLoading && <Spinner />}
          {specChips(spec).map(({ key, label }) => (
            <li
              key={key}
              className="inline-flex h-6 max-w-full items-center rounded-full border border-line-strong bg-raised pr-0.5 pl-2.5 text-xs"
            >
              <span className="truncate">{label}</span>
              <button
                type="button"
                aria-label={`${t("common.remove")}: ${label}`}
                onClick={() => setAiSearch(withoutCondition(spec, key))}
                className="grid size-5 shrink-0 place-items-center rounded-full text-muted hover:bg-hover hover:text-ink"
              >
                <X aria-hidden className="size-3" />
              </button>
            </li>
          ))}
        </ul>
      </div>
    </section>
  );
}
