/** A right-click in an editable field, in page coordinates. */
export interface EditingMenuInfo {
  x: number;
  y: number;
  misspelledWord: string;
  suggestions: string[];
  canCut: boolean;
  canCopy: boolean;
  canPaste: boolean;
  canSelectAll: boolean;
}

export const EDITING_ACTIONS = [
  "cut",
  "copy",
  "paste",
  "pasteAndMatchStyle",
  "selectAll",
  "undo",
  "redo",
] as const;
export type EditingAction = (typeof EDITING_ACTIONS)[number];

/** The theme of the page, which the window's own colours follow. */
export interface AppearanceRequest {
  mode: "system" | "light" | "dark";
  /** The scheme that the mode currently resolves to. */
  scheme: "light" | "dark";
}

export interface AppearanceAnswer {
  /** The window can use the system's translucent material. */
  supported: boolean;
  osReducedTransparency: boolean;
  applied: "acrylic" | "none";
}

export interface IntroStatus {
  show: boolean;
  /** The introduction's title. Users from before it existed see "What's new" in place of "Welcome". */
  variant: "welcome" | "whatsnew";
}

export interface WhatsNewSeen {
  version: string;
  ids: string[];
}

export interface WhatsNewStatus {
  /** "What's new" must not open, because a test drives the program. */
  suppressed: boolean;
  seen: WhatsNewSeen | null;
  install: "fresh" | "upgrade";
}
