import { useCallback, useEffect, useRef, useState } from "react";
import { parseAiCode } from "../../../common/aiErrors";
import type { AiSummary } from "../../../common/records/ai";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { showResponse } from "../../ui/showResponse";
import { type AiFailureInfo, aiErrorInfo } from "../shared/failures";

export interface SummaryRequest {
  threadId: string;
  accountId: string;
  lastMessageId: string;
  /** Summarise automatically, unless there is a summary already. */
  automatic: boolean;
}

/** Who asked for the summary. */
type Trigger = "user" | "automatic";

interface SummaryState {
  summary: AiSummary | null;
  error: AiFailureInfo | null;
  /** Null unless a summary is on its way. */
  loading: Trigger | null;
}

/** Whether the last automatic summary succeeded. While they fail, no space is reserved for them. */
let automaticWorked = true;

/** The current summary of one conversation. Remount the component for a different conversation. */
export function useSummary({ threadId, accountId, lastMessageId, automatic }: SummaryRequest) {
  const t = useT();
  const locked = useStore((state) => state.locked);
  const [reservesSpace] = useState(automatic && automaticWorked);
  const [state, setState] = useState<SummaryState>({
    summary: null,
    error: null,
    loading: reservesSpace ? "automatic" : null,
  });
  const latestRequest = useRef(0);

  // `messageId` is the open message, the only encrypted one that may leave this computer.
  const summarize = useCallback(
    async (trigger: Trigger, regenerate = false, messageId?: string) => {
      const request = ++latestRequest.current;
      const finish = (result: Partial<SummaryState>) => {
        if (request === latestRequest.current) setState((old) => ({ ...old, ...result, loading: null }));
      };
      const unasked = trigger === "automatic";
      setState(({ summary }) => ({ summary, error: null, loading: trigger }));
      try {
        finish({ summary: await mail.ai.summarize(threadId, accountId, { regenerate, unasked, messageId }) });
        if (unasked) automaticWorked = true;
      } catch (error) {
        finish({ error: unasked ? null : aiErrorInfo(error, t) });
        if (unasked && parseAiCode(String(error)).code !== "superseded") automaticWorked = false;
      }
    },
    [threadId, accountId, t],
  );

  useEffect(() => {
    if (locked) return;
    return showResponse(readStored(threadId, accountId, lastMessageId), (summary) => {
      if (summary) setState({ summary, error: null, loading: null });
      else if (automatic) void summarize("automatic");
    });
  }, [threadId, accountId, lastMessageId, automatic, summarize, locked]);

  const { summary, error, loading } = state;
  // An automatic summary without reserved space appears only once it is there.
  const isLoadingShown = loading === "user" || (loading === "automatic" && reservesSpace);
  return { ...state, isShown: summary !== null || error !== null || isLoadingShown, summarize };
}

/** The stored summary, unless the conversation has changed since. */
async function readStored(threadId: string, accountId: string, lastMessageId: string) {
  const stored = await mail.ai.summaryCached(threadId, accountId).catch(() => null);
  return stored?.lastMessageId === lastMessageId ? stored : null;
}
