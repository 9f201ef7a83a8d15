import { useStore } from "../store/store";
import { prefetchMail } from "./prefetchMail";

/**
 * The cards that have been read since their conversation was opened. Each marks its message read only once,
 * so a message that the user marks unread stays unread after a visit to another screen.
 */
const readCards = new Set<string>();
useStore.subscribe((now, before) => {
  if (now.activeId !== before.activeId) readCards.clear();
});

/** Marks an opened message read and prepares the next one. Waits a moment, so that the user sees the text first. */
export function markReadAndPrefetchNext(id: string, isUnread: boolean): void {
  requestIdleCallback(
    () => {
      const { messages, markRead } = useStore.getState();
      void markRead(isUnread && !readCards.has(id) ? [id] : []);
      readCards.add(id);
      void prefetchMail(messages[messages.findIndex((row) => row.id === id) + 1]);
    },
    { timeout: 500 },
  );
}

/** Lets a card that was closed mark its message read again the next time it opens. */
export function allowMarkingReadAgain(id: string): void {
  readCards.delete(id);
}
