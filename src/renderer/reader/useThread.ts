import { useEffect, useState } from "react";
import type { MessageSummary } from "../../common/records/messages";
import { reuseUnchangedItems } from "../store/reuseUnchangedItems";
import { useStore } from "../store/store";
import { showResponse } from "../ui/showResponse";
import { prefetchedMail } from "./prefetchMail";

/** The conversation of the open message, read again whenever its account's mail changes. */
export function useThread(active: MessageSummary) {
  const { id, threadId, accountId } = active;
  const [thread, setThread] = useState({ openedId: "", messages: [active] });
  const [tick, setTick] = useState(0);
  // A request that was refused while the app was locked is repeated after the unlock.
  const locked = useStore((state) => state.locked);
  const prefetched = thread.openedId === id ? null : prefetchedMail(id);
  if (prefetched)
    setThread({ openedId: id, messages: reuseUnchangedItems(thread.messages, prefetched.thread) });
  useEffect(
    () =>
      mail.on("messages:changed", (event) => {
        if (event.accountId === accountId) setTick((count) => count + 1);
      }),
    [accountId],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: the tick triggers a reload
  useEffect(() => {
    if (locked) return;
    const request = mail.messages.thread(threadId, accountId, id).catch(() => null);
    return showResponse(request, (response) =>
      setThread((before) => {
        // On failure, keep the current cards, unless they belong to another conversation.
        if (!response) return before.openedId === id ? before : { openedId: id, messages: [] };
        return { openedId: id, messages: reuseUnchangedItems(before.messages, response.messages) };
      }),
    );
  }, [id, threadId, accountId, tick, locked]);

  const hasOpenMessage = thread.messages.some((message) => message.id === id);
  return { thread: hasOpenMessage ? thread.messages : [active], isReady: thread.openedId === id };
}
