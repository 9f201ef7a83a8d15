import { Sparkles } from "lucide-react";
import { useT } from "../../i18n/useT";
import { IconButton } from "../../ui/IconButton";
import { Spinner } from "../../ui/Spinner";
import { showAiFailure } from "../shared/showAiFailure";
import { setAiSearch, useAiSearch } from "./aiSearch";

async function parseQuery(query: string): Promise<void> {
  const before = useAiSearch.getState().spec;
  setAiSearch("loading");
  try {
    const spec = await mail.ai.parseSearch(query);
    // The search bar may have been closed in the meantime.
    if (useAiSearch.getState().spec === "loading") setAiSearch(spec);
  } catch (error) {
    if (useAiSearch.getState().spec === "loading") setAiSearch(before);
    showAiFailure(error);
  }
}

/** Turns the words in the search field into conditions. */
export function NlSearchButton({ query }: { query: string }) {
  const t = useT();
  const busy = useAiSearch(({ spec }) => spec === "loading");
  if (busy) return <Spinner />;
  return (
    <IconButton
      icon={Sparkles}
      size="sm"
      label={t("ai.nlSearch")}
      disabled={!query.trim()}
      onClick={() => void parseQuery(query)}
    />
  );
}
