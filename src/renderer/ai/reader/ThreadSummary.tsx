import { ChevronDown, RefreshCw, Sparkles } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { AiSummary } from "../../../common/records/ai";
import { useT } from "../../i18n/useT";
import { Button } from "../../ui/Button";
import { classes } from "../../ui/classes";
import { Spinner } from "../../ui/Spinner";
import { AiErrorNotice } from "../shared/AiErrorNotice";
import { AiBadge, AiSpinner } from "../shared/AiMarks";
import { usePaletteAction } from "../shared/usePaletteAction";
import { type SummaryRequest, useSummary } from "./useSummary";

/** The conversation's summary, or a button that asks for one; `replyButton` is shown next to it. */
export function ThreadSummary({
  replyButton,
  openMessageId,
  ...request
}: SummaryRequest & { replyButton: ReactNode; openMessageId: string }) {
  const t = useT();
  const { summary, loading, error, isShown, summarize } = useSummary(request);
  /** An automatic summary is collapsed to two lines: most people open a mail to read the mail. */
  const [isOpen, setOpen] = useState(false);
  const ask = (regenerate: boolean) => {
    setOpen(true);
    void summarize("user", regenerate, openMessageId);
  };
  usePaletteAction("ai.summarize", () => loading === null && ask(summary !== null));
  if (!isShown) {
    return (
      <div className="mx-5 mb-3 flex min-h-7 flex-wrap items-center gap-1.5">
        <Button size="sm" disabled={loading !== null} onClick={() => ask(false)}>
          {loading ? <Spinner /> : <Sparkles aria-hidden className="size-4" />}
          {t("ai.summarize")}
        </Button>
        {replyButton}
      </div>
    );
  }
  return (
    <section aria-label={t("ai.summaryTitle")} className="mb-3 rounded-xl bg-sunken py-1.5 pr-2 pl-5 text-sm">
      <header className="flex flex-wrap items-center gap-x-2 gap-y-1">
        <AiBadge />
        <h2 className="mr-auto">
          <button
            type="button"
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
            className="inline-flex h-7 items-center gap-1 rounded-md font-semibold"
          >
            {t("ai.summaryTitle")}
            <ChevronDown
              aria-hidden
              className={classes("size-4 text-muted transition-transform", isOpen && "rotate-180")}
            />
          </button>
        </h2>
        {replyButton}
        <Button
          variant="quiet"
          size="sm"
          disabled={loading !== null}
          data-tip={t("ai.regenerate")}
          onClick={() => ask(true)}
        >
          <RefreshCw aria-hidden className={classes("size-3.5", loading && "animate-spin")} />
          {t("ai.regenerate")}
        </Button>
      </header>
      {/* Collapsed, it has a fixed height, so that the mail below doesn't move when the text arrives. */}
      <div className={classes("selectable mt-0.5 mb-1 space-y-1.5", !isOpen && "h-10 overflow-hidden")}>
        {loading && !summary && <AiSpinner label={t("ai.summarizing")} />}
        {error && <AiErrorNotice error={error} />}
        <div aria-live="polite" className="space-y-1.5">
          {summary && <SummaryText summary={summary} isShort={!isOpen} />}
        </div>
      </div>
    </section>
  );
}

function SummaryText({ summary, isShort }: { summary: AiSummary; isShort: boolean }) {
  const t = useT();
  const { summary: text, asks, dates } = summary;
  return (
    <>
      <p dir="auto" className={classes("wrap-anywhere", isShort ? "line-clamp-2" : "whitespace-pre-line")}>
        {text}
      </p>
      {!isShort && (
        <>
          {asks.length > 0 && (
            <ul className="list-disc pl-5">
              {asks.map((ask) => (
                <li key={ask} dir="auto" className="wrap-anywhere">
                  {ask}
                </li>
              ))}
            </ul>
          )}
          {dates.length > 0 && <p className="wrap-anywhere text-muted">{dates.join(" · ")}</p>}
          <p className="text-xs text-muted">{t("ai.mayBeWrong")}</p>
        </>
      )}
    </>
  );
}
