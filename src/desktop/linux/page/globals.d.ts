/** Globals that ../pageScripts.ts prepends to these scripts, or that the core injects into the page. */
declare const PAGE_ORIGIN: string;
declare function nuveloWindow(event: string): void;

interface Window {
  nuveloReplaceWord?: (replacement: string) => void;
}
