import { join } from "node:path";
import type { DesktopOptions, WindowOptions } from "../desktop";
import { type Browser, startBrowser } from "./browser";
import { findBrowser } from "./findBrowser.mjs";
import { PAGE_ORIGIN, type PageServer } from "./pageServer";
import { personalDictionary } from "./personalDictionary";

/** The browser on this machine that draws our windows. */
export function browserProgram(options: DesktopOptions): string {
  const program = options.browser ?? findBrowser();
  if (!program)
    throw new Error(
      "No browser was found to draw the window: install Chromium or Google Chrome, not as a snap",
    );
  return program;
}

/** The folder of the main window's browser profile, with the page's local storage. */
export const windowProfile = (options: DesktopOptions) => join(options.userData, "window");

export const ownWordsFile = (options: DesktopOptions) => join(options.userData, "dictionary.txt");

/** Starts the main window's browser on the page that `pageServer` serves. */
export function startMainBrowser(
  options: DesktopOptions,
  window: WindowOptions,
  pageServer: PageServer,
): Browser {
  const { dictionaries, debuggingPort } = options;
  return startBrowser({
    program: browserProgram(options),
    windowClass: options.id,
    profile: windowProfile(options),
    crashDumps: options.crashDumps,
    spelling: dictionaries
      ? { dictionaries, ownWords: personalDictionary(ownWordsFile(options)).list() }
      : undefined,
    url: `${PAGE_ORIGIN}/`,
    size: { width: window.width, height: window.height },
    proxyPort: pageServer.port,
    debuggingPort,
  });
}
