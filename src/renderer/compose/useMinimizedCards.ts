import { useState, useSyncExternalStore } from "react";

/** The minimum width of a compose window at full size. */
const CARD_PX = 520;
/** The minimum width at which the title of a minimised compose window can be read. */
const BAR_PX = 160;

interface Card {
  id: string;
  minimized: boolean;
}

/** How many of `count` compose windows fit at full size next to the titles of the others. */
function countFullSizeCards(count: number, width: number): number {
  let full = count;
  while (full > 1 && full * CARD_PX + (count - full) * BAR_PX > width) full--;
  return full;
}

function subscribe(onResize: () => void) {
  window.addEventListener("resize", onResize);
  return () => window.removeEventListener("resize", onResize);
}

/**
 * Which compose windows are minimised: those the user minimised, and the older ones if they don't all fit. The unasked
 * ones start minimised and never minimise another.
 */
export function useMinimizedCards(ids: readonly string[], unaskedIds: readonly string[]) {
  const width = useSyncExternalStore(subscribe, () => window.innerWidth);
  /** The most recently used card is last. */
  const [cards, setCards] = useState<Card[]>([]);
  const newIds = ids.filter((id) => !cards.some((card) => card.id === id));
  const kept = cards.filter(({ id }) => ids.includes(id));
  if (newIds.length > 0 || kept.length < cards.length)
    setCards([...kept, ...newIds.map((id) => ({ id, minimized: unaskedIds.includes(id) }))]);

  const notMinimizedIds = kept.filter(({ minimized }) => !minimized).map(({ id }) => id);
  const count = kept.filter(({ id, minimized }) => !minimized || !unaskedIds.includes(id)).length;
  const fullSizeIds = new Set(notMinimizedIds.slice(-countFullSizeCards(count, width)));
  return {
    isMinimized: (id: string) => !fullSizeIds.has(id),
    /** Minimises a card, if any, and those that are covered: none of them comes to the front in its place. */
    minimize: (id?: string) =>
      setCards((before) =>
        before.map((card) => ({ ...card, minimized: card.id === id || !fullSizeIds.has(card.id) })),
      ),
    restore: (id: string) =>
      setCards((before) => [...before.filter((card) => card.id !== id), { id, minimized: false }]),
  };
}
