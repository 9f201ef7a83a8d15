import { useSyncExternalStore } from "react";

const current = () => document.documentElement.dataset.theme ?? "light";

function onChange(callback: () => void): () => void {
  const observer = new MutationObserver(callback);
  observer.observe(document.documentElement, { attributeFilter: ["data-theme"] });
  return () => observer.disconnect();
}

/** The colours that the page wears now, whatever has chosen them. `ash` is the dark glass look's warm grey. */
export function usePalette(): { dark: boolean; ash: boolean } {
  const palette = useSyncExternalStore(onChange, current);
  const ash = palette === "glassy-ash";
  return { dark: ash || palette === "dark", ash };
}
