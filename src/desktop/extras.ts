import type { SystemExtras } from "./desktop";
import { windowsExtras } from "./windows/extras";

const NO_EXTRAS: SystemExtras = {
  hasTranslucentWindows: false,
  isTransparencyOff: async () => false,
  readNotificationSwitches: async () => ({ allOff: false, appOff: false }),
  notificationSettingsUrl: null,
  userCheck: null,
};

/**
 * Only Windows has extras, and the program doesn't run there yet. `helloScript` is the path of the script that lets
 * Windows Hello verify the user.
 */
export const systemExtras = (helloScript?: string): SystemExtras =>
  process.platform === "win32" ? windowsExtras(helloScript) : NO_EXTRAS;
