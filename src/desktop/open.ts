import type { Desktop, DesktopOptions, WindowOptions } from "./desktop";
import { formerBrowserGone } from "./linux/formerBrowser";
import { claimInstance as claimOnLinux } from "./linux/instance";
import { startMainBrowser, windowProfile } from "./linux/mainBrowser";
import { PageServer } from "./linux/pageServer";

export { isInstalled } from "./linux/installedProgram.mjs";

/**
 * False when the program already runs on these data; the running one is notified, and this one should end. If the
 * running one is ending itself, its `onSecondStart` returns false, and the new one waits for that.
 */
export async function claimInstance(userData: string, onSecondStart: () => boolean): Promise<boolean> {
  if (process.platform !== "linux") {
    throw new Error(`Nuvelo Mail has no window for ${process.platform} yet: start it on Linux.`);
  }
  return claimOnLinux(userData, onSecondStart);
}

/**
 * The services of the machine that the program runs on. A window named here is on its way before they are even read,
 * since its browser takes the longest of all; `createWindow` then gives it.
 */
export async function openDesktop(options: DesktopOptions, firstWindow?: WindowOptions): Promise<Desktop> {
  const pageServer = new PageServer(options.page);
  await Promise.all([pageServer.start(), firstWindow && formerBrowserGone(windowProfile(options))]);
  const browser = firstWindow && startMainBrowser(options, firstWindow, pageServer);
  const { openLinuxDesktop } = await import("./linux/linux");
  return openLinuxDesktop(options, pageServer, browser);
}
