import type { EngineContext } from "../engine/context";
import type { Feature } from "../engine/feature";

/** Handles the window's requests to the host program. */
export function shellFeature({ deps }: EngineContext, { hasPlugins }: { hasPlugins: boolean }) {
  const { desktop, appVersion, canStartAtLogin = false } = deps;
  return {
    requests: {
      shell: {
        openExternal(url) {
          if (/^(?:https?|mailto):/i.test(url)) desktop.openUrl(url);
        },
        appVersion: () => appVersion,
        features: async () => ({
          plugins: hasPlugins,
          startAtLogin: canStartAtLogin,
          tray: await desktop.hasTray(),
        }),
        openNotificationSettings() {
          const { notificationSettingsUrl } = desktop.extras;
          if (notificationSettingsUrl) desktop.openUrl(notificationSettingsUrl);
        },
        // Whether Windows has muted notifications. On other systems, the answer is always no.
        windowsNotifications: () => desktop.extras.readNotificationSwitches(),
      },
    },
  } satisfies Feature;
}
