import type { NotificationSettings } from "../../../common/records/settings";
import { useT } from "../../i18n/useT";
import { editSettingsPart } from "../../store/edits";
import { useStore } from "../../store/store";
import { visibleTabs } from "../../store/tabs";
import { useResponse } from "../../store/useResponse";
import { HelpLink } from "../../ui/HelpLink";
import { SettingBlock, SettingGroup, SettingSwitch } from "../SettingRow";
import { TabChoice } from "../TabChoice";
import { useSettings } from "../useSettings";
import { SystemNotificationHint } from "./SystemNotificationHint";
import { VipSenders } from "./VipSenders";

/**
 * The settings with a switch. "Codes" are the sign-in codes that websites send by mail; `clearCodes` removes a
 * copied one from the clipboard after a minute.
 */
type SwitchKey = "vipOnly" | "showCodes" | "clearCodes" | "keepRunning" | "startAtLogin" | "trackingToasts";

const change = (edit: (current: NotificationSettings) => Partial<NotificationSettings>) =>
  editSettingsPart("notifications", edit);

export function NotificationsPage() {
  const t = useT();
  const accounts = useStore((state) => state.accounts);
  const current = useSettings().notifications;
  const canStartAtLogin = useStore((state) => state.features.startAtLogin);
  // Asked each time, since a tray can come and go.
  const [features] = useResponse(() => mail.shell.features());
  const hasTray = features?.tray ?? true;
  const switchProps = (key: SwitchKey) => ({
    anchor: key,
    checked: current[key],
    onChange: (on: boolean) => change(() => ({ [key]: on })),
  });
  const fromAnybody = current.enabled && !current.vipOnly;
  return (
    <>
      <SettingGroup>
        <SettingSwitch
          anchor="notifyNewMail"
          checked={current.enabled}
          onChange={(enabled) => change(() => ({ enabled }))}
        />
        <SettingSwitch {...switchProps("vipOnly")} disabled={!current.enabled} />
        <VipSenders vips={current.vips} onChange={(vips) => change(() => ({ vips }))} />
      </SettingGroup>
      <NotifiedTabs disabled={!fromAnybody} />
      <SettingGroup>
        <SettingSwitch {...switchProps("showCodes")} disabled={!fromAnybody} />
        <SettingSwitch {...switchProps("clearCodes")} disabled={!fromAnybody || !current.showCodes} />
      </SettingGroup>
      <SystemNotificationHint />
      <SettingGroup>
        <SettingSwitch
          hint={hasTray ? undefined : t("settings.keepRunningNoTray")}
          {...switchProps("keepRunning")}
          checked={hasTray && current.keepRunning}
          disabled={!hasTray}
        />
        {canStartAtLogin && <SettingSwitch {...switchProps("startAtLogin")} />}
      </SettingGroup>
      <SettingGroup>
        <SettingSwitch {...switchProps("trackingToasts")} />
        {accounts.map(({ id, email }) => (
          <SettingSwitch
            key={id}
            anchor={null}
            label={t("settings.notifyAccount", { email })}
            checked={current.accounts[id] !== false}
            onChange={(on) => change((now) => ({ accounts: { ...now.accounts, [id]: on } }))}
          />
        ))}
      </SettingGroup>
    </>
  );
}

function NotifiedTabs({ disabled }: { disabled: boolean }) {
  const t = useT();
  const settings = useSettings();
  const tabs = visibleTabs(settings);
  return (
    <SettingBlock
      anchor="notifyTabs"
      hint={
        <>
          {t("settings.notifyTabsHint")} <HelpLink slug="notifications" />
        </>
      }
    >
      {tabs.length > 1 ? (
        <TabChoice
          label={t("settings.notifyTabs")}
          tabs={tabs}
          disabled={disabled}
          isChosen={(tab) => settings.notifications.tabs[tab] !== false}
          onChange={(tab, on) => change((now) => ({ tabs: { ...now.tabs, [tab]: on } }))}
        />
      ) : (
        <p className="text-sm">{t("settings.notifyTabsOff")}</p>
      )}
    </SettingBlock>
  );
}
