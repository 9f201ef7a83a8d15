import type { MessageKey } from "../../common/i18n/english";
import type { PluginNotice } from "../../common/records/plugins";
import { t } from "../i18n/t";
import { useStore } from "../store/store";
import { usePluginStore } from "./pluginStore";

/** Each notice's message, and the placeholder in it that the event's text fills. */
const NOTICES: Record<PluginNotice["kind"], [key: MessageKey, place: "name" | "text"]> = {
  // The registry has withdrawn the installed version.
  killed: ["plugins.noticeKilled", "text"],
  error: ["plugins.noticeError", "text"],
  autodisabled: ["plugins.noticeAutoDisabled", "name"],
  sendBlocked: ["plugins.noticeSendBlocked", "text"],
  installed: ["plugins.installed", "name"],
  updated: ["plugins.updated", "name"],
};

/** Keeps the window in sync with the core's plug-ins for the lifetime of the page. */
export function subscribeToPlugins(): void {
  // Nothing can be read while the app is locked, so changes are loaded after the unlock.
  const load = () =>
    void usePluginStore
      .getState()
      .load()
      .catch(() => {});
  mail.on("plugins:changed", load);
  mail.on("lock:changed", ({ locked }) => !locked && load());
  mail.on("plugins:account", (account) => usePluginStore.setState({ account }));
  mail.on("plugins:notice", ({ pluginId, kind, text }) => {
    if (kind === "updated") {
      usePluginStore.setState(({ updateCountById }) => ({
        updateCountById: { ...updateCountById, [pluginId]: (updateCountById[pluginId] ?? 0) + 1 },
      }));
    }
    const [key, placeholder] = NOTICES[kind];
    useStore.getState().showToast(t(key, { [placeholder]: text }));
  });
  load();
  reportOpenMessage();
}

/** Notifies plug-ins whenever a different message is opened, however that happens. */
function reportOpenMessage(): void {
  let lastReportedId = useStore.getState().activeId;
  useStore.subscribe(({ activeId, locked }) => {
    // The core refuses the report while the program is locked, so it waits for the unlock.
    if (locked || activeId === lastReportedId) return;
    lastReportedId = activeId;
    mail.plugins.messageOpened(activeId).catch(() => {});
  });
}
