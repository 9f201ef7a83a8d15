import type { EditingAction, EditingMenuInfo } from "../../common/records/shell";

export interface EditingRequests {
  /** Puts `word` in place of the misspelled word that was right-clicked. */
  replaceMisspelling(word: string): void;
  addToDictionary(word: string): void;
  run(action: EditingAction): void;
}

export interface EditingEvents {
  /** The user has right-clicked a text field: the page shows the menu for it. */
  "editing:menu": EditingMenuInfo;
}
