import { useLayoutEffect, useRef, useState } from "react";
import type { MessageSummary } from "../../common/records/messages";
import { usePreviews } from "../list/usePreviews";
import { useStore } from "../store/store";
import { MessageCard } from "./MessageCard";
import { useThread } from "./useThread";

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
    if (card && card.offsetTop - pane.offsetTop > pane.clientHeight / 2) return keepAtTop(card, pane);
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

/** A card's text comes later and makes room to move up, unless the person has scrolled meanwhile. */
function keepAtTop(card: HTMLElement, pane: HTMLElement): () => void {
  card.scrollIntoView();
  let placedAt = pane.scrollTop;
  const grown = new ResizeObserver(() => {
    if (pane.scrollTop !== placedAt) return grown.disconnect();
    card.scrollIntoView();
    placedAt = pane.scrollTop;
  });
  grown.observe(card);
  return () => grown.disconnect();
}
