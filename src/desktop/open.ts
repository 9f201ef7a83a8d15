import type { Desktop, DesktopOptions } from "./desktop";
import { openLinuxDesktop } from "./linux/linux";

/** The services of the machine that the program runs on. */
export async function openDesktop(options: DesktopOptions): Promise<Desktop> {
  if (process.platform !== "linux") {
    throw new Error(`Nuvelo Mail has no window for ${process.platform} yet: start it on Linux.`);
  }
  return openLinuxDesktop(options);
}
