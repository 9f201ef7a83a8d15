import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { tabKey, visibleTabs } from "../store/tabs";
import { SettingGroup, SettingSwitch } from "./SettingRow";
import { useSettings } from "./useSettings";

export function NotificationsPage() {
  const t = useT();
  const accounts = useStore((state) => state.accounts);
  const { settings, save } = useSettings();
  const current = settings.notifications;
  const change = (patch: Partial<typeof current>) => save({ notifications: { ...current, ...patch } });
  const toggle = (key: "enabled" | "showCodes" | "clearCodes" | "trackingToasts") => ({
    anchor: key,
    checked: current[key],
    onChange: (on: boolean) => change({ [key]: on }),
  });
  return (
    <>
      <SettingGroup>
        <SettingSwitch label={t("settings.notifyNewMail")} {...toggle("enabled")} />
        <SettingSwitch
          label={t("settings.showCodes")}
          hint={t("settings.showCodesHint")}
          {...toggle("showCodes")}
        />
        <SettingSwitch label={t("settings.clearCodes")} {...toggle("clearCodes")} />
        <SettingSwitch label={t("settings.trackingToasts")} {...toggle("trackingToasts")} />
      </SettingGroup>
      {current.enabled && settings.inbox.tabs && (
        <SettingGroup title={t("settings.notifyTabs")}>
          {visibleTabs(settings).map((tab) => (
            <SettingSwitch
              key={tab}
              anchor={`notify.${tab}`}
              label={t(tabKey(tab))}
              checked={current.tabs[tab] !== false}
              onChange={(on) => change({ tabs: { ...current.tabs, [tab]: on } })}
            />
          ))}
        </SettingGroup>
      )}
      {current.enabled && accounts.length > 1 && (
        <SettingGroup title={t("settings.accounts")}>
          {accounts.map(({ id, email }) => (
            <SettingSwitch
              key={id}
              anchor={`notify.${id}`}
              label={t("settings.notifyAccount", { email })}
              checked={current.accounts[id] !== false}
              onChange={(on) => change({ accounts: { ...current.accounts, [id]: on } })}
            />
          ))}
        </SettingGroup>
      )}
    </>
  );
}
