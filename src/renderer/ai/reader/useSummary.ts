import { useCallback, useEffect, useRef, useState } from "react";
import { parseAiCode } from "../../../common/aiErrors";
import type { AiSummary } from "../../../common/records/ai";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { type AiFailureInfo, aiErrorInfo } from "../shared/failures";

export interface SummaryOf {
  threadId: string;
  accountId: string;
  lastMessageId: string;
  /** Summarise automatically, unless there is a summary already. */
  automatic: boolean;
}

interface SummaryState {
  summary: AiSummary | null;
  /** "quietly": the summary is automatic, not requested by the user. */
  loading: false | "asked" | "quietly";
  error: AiFailureInfo | null;
}

/** Whether the last automatic summary succeeded. While they fail, no space is reserved for them. */
let cameUnasked = true;

/** The current summary of one conversation. Remount the component for a different conversation. */
export function useSummary({ threadId, accountId, lastMessageId, automatic }: SummaryOf) {
  const t = useT();
  const locked = useStore((state) => state.locked);
  const [hasRoom] = useState(automatic && cameUnasked);
  const [state, setState] = useState<SummaryState>({
    summary: null,
    loading: hasRoom && "quietly",
    error: null,
  });

  const requests = useRef(0);

  const summarize = useCallback(
    async (how: "asked" | "quietly", regenerate = false, messageId?: string) => {
      setState(({ summary }) => ({ summary, loading: how, error: null }));
      const unasked = how === "quietly";
      const request = ++requests.current;
      const done = (part: Partial<SummaryState>) => {
        if (request === requests.current) setState((before) => ({ ...before, loading: false, ...part }));
      };
      try {
        done({ summary: await mail.ai.summarize(threadId, accountId, { regenerate, unasked, messageId }) });
        if (unasked) cameUnasked = true;
      } catch (error) {
        if (unasked && parseAiCode(String(error)).code !== "withdrawn") cameUnasked = false;
        done({ error: unasked ? null : aiErrorInfo(error, t) });
      }
    },
    [threadId, accountId, t],
  );

  useEffect(() => {
    if (locked) return;
    let current = true;
    const show = (stored: AiSummary | null) => {
      if (!current) return;
      const summary = stored?.lastMessageId === lastMessageId ? stored : null;
      if (summary) setState({ summary, loading: false, error: null });
      else if (automatic) void summarize("quietly");
    };
    mail.ai.summaryCached(threadId, accountId).then(show, () => show(null));
    return () => {
      current = false;
    };
  }, [threadId, accountId, lastMessageId, automatic, summarize, locked]);

  const { summary, loading, error } = state;
  const isShown = Boolean(summary || error || loading === "asked" || (loading && hasRoom));
  return { ...state, isShown, summarize };
}
