import { execFile } from "node:child_process";
import { release } from "node:os";
import type { SystemExtras } from "../desktop";
import { WindowsHello } from "./hello";

const WINDOWS = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion";
const APP_USER_MODEL_ID = "com.kestrovandu.nuvelomail";
const EFFECTS_TIMEOUT_MS = 3000;
const NOTIFICATIONS_TIMEOUT_MS = 5000;

/** Prints a registry key as `reg` does; "" when it fails or takes too long. */
type QueryRegistry = (key: string, timeoutMs: number) => Promise<string>;

const queryRegistry: QueryRegistry = (key, timeout) =>
  new Promise((resolve) => {
    execFile("reg", ["query", key], { windowsHide: true, timeout }, (error, output) =>
      resolve(error ? "" : output),
    );
  });

/** The features specific to Windows. Windows Hello is only available with the script. */
export function windowsExtras(helloScript: string | undefined, query = queryRegistry): SystemExtras {
  /** Whether a setting exists and is off. */
  const isOff = async (timeoutMs: number, value: string, key: string) =>
    new RegExp(`^\\s*${value}\\s+REG_DWORD\\s+0x0+\\s*$`, "im").test(await query(key, timeoutMs));

  return {
    hasTranslucentWindows: supportsNativeMaterial(release()),
    isTransparencyOff: () =>
      isOff(EFFECTS_TIMEOUT_MS, "EnableTransparency", `${WINDOWS}\\Themes\\Personalize`),
    async readNotificationSwitches() {
      const [allOff, appOff] = await Promise.all([
        isOff(NOTIFICATIONS_TIMEOUT_MS, "ToastEnabled", `${WINDOWS}\\PushNotifications`),
        isOff(
          NOTIFICATIONS_TIMEOUT_MS,
          "Enabled",
          `${WINDOWS}\\Notifications\\Settings\\${APP_USER_MODEL_ID}`,
        ),
      ]);
      return { allOff, appOff };
    },
    notificationSettingsUrl: "ms-settings:notifications",
    userCheck: helloScript ? new WindowsHello(helloScript, process.env.SystemRoot || "C:\\Windows") : null,
  };
}

/** Translucent windows need Windows 11, 22H2 or later. */
export const supportsNativeMaterial = (version: string) => Number(version.split(".")[2]) >= 22621;
