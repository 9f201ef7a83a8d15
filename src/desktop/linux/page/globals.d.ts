/** Globals that ../pageScripts.ts prepends to these scripts, or that the core injects into the page. */
declare const PAGE_ORIGIN: string;
/** Reports an event of the page, as JSON, to the core. */
declare function nuveloWindow(event: string): void;

interface Window {
  /** Replaces the word that was right-clicked. */
  nuveloReplaceWord?: (replacement: string) => void;
}
