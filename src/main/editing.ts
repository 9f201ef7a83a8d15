import type { Emit } from "../bridge/contract";
import { EDITING_ACTIONS } from "../common/records/shell";
import type { Desktop, MainWindow } from "../desktop/desktop";
import type { EngineContext } from "../engine/context";
import type { Feature } from "../engine/feature";

const WANTED_LANGUAGES = ["en-US", "en-GB", "th", "th-TH"];

export function editingFeature({ deps: { desktop, window } }: EngineContext) {
  return {
    requests: {
      editing: {
        replaceMisspelling: (word) => window()?.replaceMisspelling(String(word)),
        addToDictionary(word) {
          if (word) desktop.spelling.addWord(String(word));
        },
        run(action) {
          if (EDITING_ACTIONS.includes(action)) window()?.edit(action);
        },
      },
    },
  } satisfies Feature;
}

/** Spelling for the window's text fields, and the menu that a right-click in one of them opens. */
export function setUpTextFields(window: MainWindow, { spelling }: Desktop, emit: Emit): void {
  const offered = spelling.availableLanguages();
  const languages = WANTED_LANGUAGES.filter((language) => offered.includes(language));
  if (languages.length > 0) spelling.setLanguages(languages);
  window.on("editableRightClick", (click) =>
    emit("editing:menu", { ...click, suggestions: click.suggestions.slice(0, 6) }),
  );
}
