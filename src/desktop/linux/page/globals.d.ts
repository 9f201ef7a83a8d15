/** What ../pageScripts.ts puts before these scripts, and what the core puts into the page. */
declare const PAGE_ORIGIN: string;
declare function nuveloWindow(event: string): void;

interface Window {
  nuveloReplaceWord?: (replacement: string) => void;
}
