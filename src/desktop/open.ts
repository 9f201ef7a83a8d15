import type { Desktop, DesktopOptions, WindowOptions } from "./desktop";
import { claimInstance as claimOnLinux } from "./linux/instance";
import { startMainBrowser, windowProfile } from "./linux/mainBrowser";
import { PageServer } from "./linux/pageServer";
import { endPreviousBrowser } from "./linux/previousBrowser";

export { isInstalledUpdate as isInstalled } from "./linux/installedProgram.mjs";

/**
 * False if an instance already runs on this data folder: it is notified, and this one should quit. If the running
 * instance is itself quitting, its `onSecondStart` returns false, and the new one waits for it to exit.
 */
export async function claimInstance(userData: string, onSecondStart: () => boolean): Promise<boolean> {
  if (process.platform !== "linux") {
    throw new Error(`Nuvelo Mail has no window for ${process.platform} yet: start it on Linux.`);
  }
  return claimOnLinux(userData, onSecondStart);
}

/**
 * Opens the services of this machine. `firstWindow` starts opening before their code is even loaded, since its
 * browser takes the longest; `createWindow` then returns that window.
 */
export async function openDesktop(options: DesktopOptions, firstWindow?: WindowOptions): Promise<Desktop> {
  const pageServer = new PageServer(options.pageFolder);
  await Promise.all([pageServer.start(), firstWindow && endPreviousBrowser(windowProfile(options))]);
  const browser = firstWindow && startMainBrowser(options, firstWindow, pageServer);
  const { openLinuxDesktop } = await import("./linux/linux");
  return openLinuxDesktop(options, pageServer, browser);
}
