import { useSyncExternalStore } from "react";

const currentName = () => document.documentElement.dataset.theme ?? "light";

function onChange(callback: () => void): () => void {
  const observer = new MutationObserver(callback);
  observer.observe(document.documentElement, { attributeFilter: ["data-theme"] });
  return () => observer.disconnect();
}

interface Palette {
  dark: boolean;
  /** The warm grey of the dark glass look. */
  isDarkGlass: boolean;
}

const toPalette = (name: string): Palette => ({
  dark: name === "dark" || name === "glassy-ash",
  isDarkGlass: name === "glassy-ash",
});

/** The page's current colours, however they were chosen. Components use `usePalette`. */
export const currentPalette = (): Palette => toPalette(currentName());

export const usePalette = (): Palette => toPalette(useSyncExternalStore(onChange, currentName));
