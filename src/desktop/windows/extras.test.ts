import { expect, test } from "vitest";
import { supportsNativeMaterial, windowsExtras } from "./extras";

test("Windows settings are read from the registry; a missing value counts as on", async () => {
  const keys: string[] = [];
  const value = (name: string, data: string) =>
    `\r\nHKEY_CURRENT_USER\\…\r\n    ${name}    REG_DWORD    ${data}\r\n`;
  const extras = windowsExtras(undefined, async (key) => {
    keys.push(key.split("\\").at(-1)!);
    if (key.endsWith("Personalize")) return value("EnableTransparency", "0x0");
    if (key.endsWith("PushNotifications")) return value("ToastEnabled", "0x1");
    return "";
  });
  expect(await extras.isTransparencyOff()).toBe(true);
  expect(await extras.readNotificationSwitches()).toEqual({ allOff: false, appOff: false });
  expect(keys).toEqual(["Personalize", "PushNotifications", "com.kestrovandu.nuvelomail"]);
});

test.each([
  ["10.0.22000", false],
  ["10.0.22621", true],
])("Windows %s draws see-through windows: %s", (release, expected) => {
  expect(supportsNativeMaterial(release)).toBe(expected);
});
