import { useSyncExternalStore } from "react";

const isDark = () => document.documentElement.classList.contains("dark");

function onRootClass(callback: () => void): () => void {
  const observer = new MutationObserver(callback);
  observer.observe(document.documentElement, { attributeFilter: ["class"] });
  return () => observer.disconnect();
}

/** Whether the page is dark now, whatever made it so. */
export function useAppDark(): boolean {
  return useSyncExternalStore(onRootClass, isDark);
}
