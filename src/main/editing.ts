import type { Emit } from "../bridge/contract";
import type { Desktop, MainWindow } from "../desktop/desktop";

const WANTED_LANGUAGES = ["en-US", "en-GB", "th", "th-TH"];

/** Spelling for the window's text fields, and the menu that a right-click in one of them opens. */
export function watchEditing(window: MainWindow, { spelling }: Desktop, emit: Emit): void {
  const offered = spelling.available();
  const languages = WANTED_LANGUAGES.filter((language) => offered.includes(language));
  if (languages.length > 0) spelling.setLanguages(languages);
  window.onEditableClick((click) =>
    emit("editing:menu", { ...click, suggestions: click.suggestions.slice(0, 6) }),
  );
}
