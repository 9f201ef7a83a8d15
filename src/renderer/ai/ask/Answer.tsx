import type { AskAnswer, AskMatch } from "../../../common/records/ai";
import type { MessageSummary } from "../../../common/records/messages";
import { displayName } from "../../format/addresses";
import { useDailyRerender } from "../../format/clock";
import { listDate } from "../../format/dates";
import { useT } from "../../i18n/useT";
import { openInList } from "../shared/openInList";

/** The answer, with the messages it is based on. */
export function Answer({ result, isIndexReady }: { result: AskAnswer; isIndexReady: boolean }) {
  const t = useT();
  useDailyRerender();
  const { answer, sources, matches, searchOnly, usedEmbeddings } = result;
  // The second text says that the index isn't ready.
  const byKeywords = isIndexReady ? "ai.askViaKeywords" : "ai.askViaFts";
  const searchMethod = t(usedEmbeddings ? "ai.askViaEmbeddings" : byKeywords);
  if (searchOnly) {
    return (
      <>
        <h2 className="pb-1 text-sm font-semibold">
          {t(matches.length > 0 ? "ai.askMatchesTitle" : "ai.askNoAnswer")}
        </h2>
        <ol className="-mx-2">
          {matches.map((match, position) => (
            <FoundMessage key={match.message.id} {...match} position={position + 1} />
          ))}
        </ol>
        <p className="pt-2 text-xs text-muted">{searchMethod}</p>
      </>
    );
  }
  return (
    <>
      <p dir="auto" className="selectable text-base wrap-anywhere whitespace-pre-wrap">
        {answer || t("ai.askNoAnswer")}
      </p>
      {sources.length > 0 && (
        <>
          <h2 className="pt-4 pb-1 text-xs font-medium text-muted">{t("ai.sources")}</h2>
          <ul className="-mx-2">
            {sources.map((message) => (
              <FoundMessage key={message.id} message={message} />
            ))}
          </ul>
        </>
      )}
      <p className="pt-2 text-xs text-muted">
        {searchMethod} · {t("ai.mayBeWrong")}
      </p>
    </>
  );
}

interface FoundMessageProps extends Partial<AskMatch> {
  message: MessageSummary;
  position?: number;
}

function FoundMessage({ message, snippet, position }: FoundMessageProps) {
  const t = useT();
  const { id, accountId, folderId, from, subject, date } = message;
  return (
    <li>
      <button
        type="button"
        onClick={() => openInList({ kind: "folder", accountId, folderId }, id)}
        className="flex w-full gap-2 rounded-md px-2 py-1.5 text-left text-sm hover:bg-hover"
      >
        {position && <span className="w-5 shrink-0 text-muted tabular-nums">{position}.</span>}
        <span className="min-w-0 flex-1">
          <span className="flex items-baseline gap-3">
            <span className="w-40 shrink-0 truncate text-muted">{displayName(from)}</span>
            <span className="min-w-0 flex-1 truncate font-medium">{subject || t("common.noSubject")}</span>
            <span className="shrink-0 text-xs text-muted">{listDate(date)}</span>
          </span>
          {snippet && <span className="line-clamp-2 text-xs text-muted">{snippet}</span>}
        </span>
      </button>
    </li>
  );
}
