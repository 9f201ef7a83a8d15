import { Inbox } from "lucide-react";
import { useEffect, useState } from "react";
import { formatNumber } from "../format/numbers";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { sortSummary } from "../store/tabs";
import { Button } from "../ui/Button";
import { Modal, ModalTitle } from "../ui/Modal";
import { ProgressBar } from "../ui/ProgressBar";
import { Spinner } from "../ui/Spinner";
import { isSortingFinished, sortingPercent } from "./sortingPercent";

/** A sorting that finishes within this time doesn't interrupt the user. */
const QUICK_MS = 1500;

/** Shows the one-time sorting of an account's mail in the foreground. */
export function SortingScreen() {
  const t = useT();
  const sorting = useStore((state) => state.sorting);
  const settings = useStore((state) => state.settings);
  const { sortingAck } = useStore.getState();
  const finished = sorting !== null && isSortingFinished(sorting);
  const wanted = sorting?.screen === true && (sorting.phase === "sorting" || finished);
  const [takesLong, setTakesLong] = useState(false);
  const shown = wanted && takesLong;

  // biome-ignore lint/correctness/useExhaustiveDependencies: decided once, when the sorting begins and when it ends
  useEffect(() => {
    if (!wanted) return setTakesLong(false);
    if (finished) {
      if (takesLong) return;
      useStore.getState().showToast(sortSummary(sorting.summary!, settings));
      void sortingAck();
      return;
    }
    const timer = setTimeout(() => setTakesLong(true), QUICK_MS);
    return () => clearTimeout(timer);
  }, [wanted, finished]);

  if (!shown) return null;
  const pct = sortingPercent(sorting);
  return (
    <Modal
      // The button changes its meaning when the sorting ends.
      refocusKey={finished}
      backdrop="bg-backdrop backdrop-blur-sm"
      className="animate-rise flex w-full max-w-md flex-col items-center gap-3 rounded-xl border bg-raised p-8 text-center shadow-float"
    >
      {finished ? (
        <Inbox aria-hidden className="size-9 text-accent" strokeWidth={1.5} />
      ) : (
        <Spinner className="size-9 text-accent!" />
      )}
      <ModalTitle className="text-xl font-semibold">
        {t(finished ? "sorting.doneTitle" : "sorting.title")}
      </ModalTitle>
      <p className="text-sm text-pretty text-muted">
        {sorting.summary && finished ? sortSummary(sorting.summary, settings) : t("sorting.body")}
      </p>
      <div className="w-full pt-3">
        <ProgressBar value={pct} label={t("sorting.title")} className="h-1.5" />
        <div className="flex justify-between pt-2 text-xs text-muted tabular-nums">
          <span>
            {finished
              ? t("sorting.summaryPlain", { n: formatNumber(sorting.summary!.total) })
              : t("sorting.progress", {
                  done: formatNumber(sorting.done),
                  total: formatNumber(sorting.total),
                })}
          </span>
          <span>{pct}%</span>
        </div>
      </div>
      <Button
        data-autofocus
        variant={finished ? "primary" : "plain"}
        className="mt-2"
        onClick={() => void (finished ? sortingAck() : mail.sorting.background())}
      >
        {t(finished ? "sorting.done" : "sorting.background")}
      </Button>
    </Modal>
  );
}
