import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { MessageSummary } from "../../common/records/messages";
import { usePreviews } from "../list/usePreviews";
import { useStore } from "../store/store";
import { MessageCard } from "./MessageCard";
import { readEarly } from "./readAhead";

/** The conversation of the open message, read again whenever its account's mail changes. */
function useThread(active: MessageSummary) {
  const { id, threadId, accountId } = active;
  const [thread, setThread] = useState({ openedId: "", messages: [active] });
  const [tick, setTick] = useState(0);
  const early = thread.openedId === id ? null : readEarly(id);
  if (early) setThread({ openedId: id, messages: early.thread });
  useEffect(
    () =>
      mail.on("messages:changed", (event) => {
        if (event.accountId === accountId) setTick((count) => count + 1);
      }),
    [accountId],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: the tick asks for a fresh reading
  useEffect(() => {
    let current = true;
    const show = (messages: MessageSummary[]) => {
      if (current) setThread({ openedId: id, messages });
    };
    mail.messages.thread(threadId, accountId, id).then(
      (answer) => show(answer.messages),
      () => show([]),
    );
    return () => {
      current = false;
    };
  }, [id, threadId, accountId, tick]);

  const drop = (messageId: string) =>
    setThread(({ openedId, messages }) => ({
      openedId,
      messages: messages.filter((message) => message.id !== messageId),
    }));
  const known = thread.messages.some((message) => message.id === id);
  return { thread: known ? thread.messages : [active], isCurrent: thread.openedId === id, drop };
}

export function Conversation({ active }: { active: MessageSummary }) {
  const { thread, isCurrent, drop } = useThread(active);
  usePreviews(thread);
  const cards = useRef<HTMLDivElement>(null);
  const [state, setState] = useState({ openedId: active.id, expanded: [active.id], focusId: active.id });
  const opened =
    state.openedId === active.id ? state : { openedId: active.id, expanded: [active.id], focusId: active.id };

  // biome-ignore lint/correctness/useExhaustiveDependencies: the earlier messages move the open one down when they come
  useLayoutEffect(() => {
    const card = cards.current!.querySelector<HTMLElement>(`[data-id="${CSS.escape(active.id)}"]`);
    const pane = cards.current!.parentElement!;
    pane.scrollTop = 0;
    if (!card || card.offsetTop - pane.offsetTop <= pane.clientHeight / 2) return;
    card.scrollIntoView();
    // Its text comes later and makes room to move up, unless the person has scrolled meanwhile.
    let placedAt = pane.scrollTop;
    const grown = new ResizeObserver(() => {
      if (pane.scrollTop !== placedAt) return grown.disconnect();
      card.scrollIntoView();
      placedAt = pane.scrollTop;
    });
    grown.observe(card);
    return () => grown.disconnect();
  }, [active.id, isCurrent]);

  const toggle = (id: string) => {
    const isOpen = opened.expanded.includes(id);
    setState({
      ...opened,
      focusId: isOpen ? opened.focusId : id,
      expanded: isOpen ? opened.expanded.filter((other) => other !== id) : [...opened.expanded, id],
    });
  };
  const onDiscarded = (id: string) => {
    if (id === active.id) useStore.getState().setActive(null);
    else drop(id);
  };
  return (
    <div ref={cards} className="space-y-2.5">
      {thread.map((message) => (
        <MessageCard
          key={message.id}
          message={message}
          thread={thread}
          expanded={opened.expanded.includes(message.id)}
          focused={message.id === opened.focusId}
          onFocus={() => opened.focusId !== message.id && setState({ ...opened, focusId: message.id })}
          onToggle={() => toggle(message.id)}
          onDiscarded={() => onDiscarded(message.id)}
        />
      ))}
    </div>
  );
}
