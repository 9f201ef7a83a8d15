import { Sparkles } from "lucide-react";
import { useT } from "../../i18n/useT";
import { IconButton } from "../../ui/IconButton";
import { Spinner } from "../../ui/Spinner";
import { showAiFailure } from "../shared/showAiFailure";
import { setHeldSearch, useHeldSearch } from "./heldSearch";

async function parseQuery(query: string): Promise<void> {
  const before = useHeldSearch.getState().spec;
  setHeldSearch("coming");
  try {
    const spec = await mail.ai.parseSearch(query);
    // The search bar may have been closed in the meantime.
    if (useHeldSearch.getState().spec === "coming") setHeldSearch(spec);
  } catch (error) {
    if (useHeldSearch.getState().spec === "coming") setHeldSearch(before);
    showAiFailure(error);
  }
}

/** Turns the words in the search field into conditions. */
export function NlSearchButton({ query }: { query: string }) {
  const t = useT();
  const busy = useHeldSearch(({ spec }) => spec === "coming");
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
