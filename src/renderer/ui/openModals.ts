import { useCallback, useLayoutEffect, useState } from "react";
import { create } from "zustand";

/** The modals that currently cover the window, topmost last. */
const useOpenModals = create<{ open: readonly symbol[] }>(() => ({ open: [] }));

/** While this is true, the shortcuts of the page behind are disabled. */
export const isModalOpen = () => useOpenModals.getState().open.length > 0;

const topmost = () => useOpenModals.getState().open.at(-1);

/**
 * Registers the calling component as covering the window while it is mounted; `Modal` does this itself.
 * Returns a function that checks that nothing is above the component, whether or not the component itself
 * covers the window. Only then is Escape meant for it.
 */
export function useCover(covers = true): () => boolean {
  const [self] = useState(() => (covers ? Symbol("cover") : topmost()));
  useLayoutEffect(() => {
    if (!covers || !self) return;
    useOpenModals.setState(({ open }) => ({ open: [...open, self] }));
    return () => useOpenModals.setState(({ open }) => ({ open: open.filter((other) => other !== self) }));
  }, [covers, self]);
  return useCallback(() => topmost() === self, [self]);
}
