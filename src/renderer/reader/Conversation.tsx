import { useLayoutEffect, useRef, useState } from "react";
import type { MessageSummary } from "../../common/records/messages";
import { ThreadHelp } from "../ai/slots";
import { useFetchPreviews } from "../store/useFetchPreviews";
import { ErrorBoundary } from "../ui/ErrorBoundary";
import { type CardActions, MessageCard } from "./MessageCard";
import { useThread } from "./useThread";

/**
 * With less of a card in view, the user would see the sender but hardly any text. The first card leaves more room for the
 * subject above it than the others do for earlier messages.
 */
const READABLE_HEIGHT_MIN = { first: 270, later: 320 };

const stateAfterOpening = (id: string) => ({ openedId: id, expanded: [id], focusId: id });

export function Conversation({ active }: { active: MessageSummary }) {
  const { thread, isReady } = useThread(active);
  useFetchPreviews(thread);
  const cards = useRef<HTMLDivElement>(null);
  const [opened, setOpened] = useState(stateAfterOpening(active.id));
  if (opened.openedId !== active.id) setOpened(stateAfterOpening(active.id));
  const [actions] = useState<CardActions>(() => ({
    focus: (id) => setOpened((before) => (before.focusId === id ? before : { ...before, focusId: id })),
    toggle: (id) =>
      setOpened((before) =>
        before.expanded.includes(id)
          ? { ...before, expanded: before.expanded.filter((other) => other !== id) }
          : { ...before, expanded: [...before.expanded, id], focusId: id },
      ),
  }));

  // biome-ignore lint/correctness/useExhaustiveDependencies: earlier messages push the open one down as they arrive
  useLayoutEffect(() => {
    const card = cards.current!.querySelector<HTMLElement>(`[data-id="${CSS.escape(active.id)}"]`);
    const pane = cards.current!.parentElement!;
    pane.scrollTop = 0;
    if (!card) return;
    const room = pane.getBoundingClientRect().bottom - card.getBoundingClientRect().top;
    const place = thread[0]?.id === active.id ? "first" : "later";
    if (room < READABLE_HEIGHT_MIN[place]) return keepAtTop(card, pane);
  }, [active.id, isReady]);

  return (
    <div ref={cards} className="space-y-2.5">
      <ThreadHelp thread={isReady ? thread : null} active={active} />
      {thread.map((message) => (
        <ErrorBoundary key={message.id} resetKey={message} className="rounded-xl border">
          <MessageCard
            message={message}
            expanded={opened.expanded.includes(message.id)}
            // The card that was opened or used last: the shortcut for quotes acts on it.
            focused={message.id === opened.focusId}
            actions={actions}
          />
        </ErrorBoundary>
      ))}
    </div>
  );
}

/** Keeps a card at the top as its text arrives and makes room to scroll, unless the user has scrolled. */
function keepAtTop(card: HTMLElement, pane: HTMLElement): () => void {
  card.scrollIntoView();
  let placedScrollTop = pane.scrollTop;
  const resizeObserver = new ResizeObserver(() => {
    if (pane.scrollTop !== placedScrollTop) return resizeObserver.disconnect();
    card.scrollIntoView();
    placedScrollTop = pane.scrollTop;
  });
  resizeObserver.observe(card);
  return () => resizeObserver.disconnect();
}
