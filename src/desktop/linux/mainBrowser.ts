import { join } from "node:path";
import type { DesktopOptions, WindowOptions } from "../desktop";
import { type Browser, findBrowser, startBrowser } from "./browser";
import { ownWords } from "./ownWords";

/** The browser on this machine that draws our windows. */
export function browserProgram(options: DesktopOptions): string {
  const program = options.browser ?? findBrowser();
  if (!program) throw new Error("No browser was found to draw the window: install the package chromium");
  return program;
}

export const ownWordsFile = (options: DesktopOptions) => join(options.userData, "dictionary.txt");

/** Starts the browser of the main window, with an empty page. */
export function startMainBrowser(options: DesktopOptions, window: WindowOptions): Browser {
  const { userData, dictionaries, debuggingPort } = options;
  return startBrowser({
    program: browserProgram(options),
    windowClass: options.id,
    // The page keeps its local storage here.
    profile: join(userData, "window"),
    spelling: dictionaries ? { dictionaries, ownWords: ownWords(ownWordsFile(options)).list() } : undefined,
    address: `data:text/html,<title>${window.title}</title><body bgcolor="${encodeURIComponent(window.background)}">`,
    size: { width: window.width, height: window.height },
    network: false,
    debuggingPort,
  });
}
