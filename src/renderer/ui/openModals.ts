import { useCallback, useLayoutEffect, useState } from "react";
import { create } from "zustand";

/** The modals that currently cover the window, topmost last. */
const useOpenModals = create<{ open: readonly symbol[] }>(() => ({ open: [] }));

/** While this is true, the shortcuts of the page behind are disabled. */
export const isModalOpen = () => useOpenModals.getState().open.length > 0;

const topmost = () => useOpenModals.getState().open.at(-1);

/**
 * Counts the component as a modal while it is mounted; `Modal` calls this itself. Returns a function that says whether
 * no modal is above the component, so that Escape is meant for it. With `covers` false, the component only asks and
 * isn't counted.
 */
export function useModalStack(covers = true): () => boolean {
  const [self] = useState(() => (covers ? Symbol("cover") : topmost()));
  useLayoutEffect(() => {
    if (!covers || !self) return;
    useOpenModals.setState(({ open }) => ({ open: [...open, self] }));
    return () => useOpenModals.setState(({ open }) => ({ open: open.filter((other) => other !== self) }));
  }, [covers, self]);
  return useCallback(() => topmost() === self, [self]);
}
