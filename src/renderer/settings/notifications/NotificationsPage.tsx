import type { NotificationSettings } from "../../../common/records/settings";
import { useT } from "../../i18n/useT";
import { editSettingsPart } from "../../store/edits";
import { useStore } from "../../store/store";
import { visibleTabs } from "../../store/tabs";
import { useResponse } from "../../store/useResponse";
import { HelpLink } from "../../ui/HelpLink";
import { SettingBlock, SettingGroup, SettingSwitch } from "../SettingRow";
import { SettingToggle } from "../SettingToggle";
import { TabChoice } from "../TabChoice";
import { useSettings } from "../useSettings";
import { SystemNotificationHint } from "./SystemNotificationHint";
import { VipSenders } from "./VipSenders";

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
  const fromAnybody = current.enabled && !current.vipOnly;
  return (
    <>
      <SettingGroup>
        <SettingToggle anchor="notifyNewMail" setting="notifications.enabled" />
        <SettingToggle anchor="vipOnly" setting="notifications.vipOnly" disabled={!current.enabled} />
        <VipSenders vips={current.vips} onChange={(vips) => change(() => ({ vips }))} />
      </SettingGroup>
      <NotifiedTabs disabled={!fromAnybody} />
      <SettingGroup>
        <SettingToggle anchor="showCodes" setting="notifications.showCodes" disabled={!fromAnybody} />
        <SettingToggle
          anchor="clearCodes"
          setting="notifications.clearCodes"
          disabled={!fromAnybody || !current.showCodes}
        />
      </SettingGroup>
      <SystemNotificationHint />
      <SettingGroup>
        <SettingToggle
          anchor="keepRunning"
          hint={hasTray ? undefined : t("settings.keepRunningNoTray")}
          setting="notifications.keepRunning"
          checked={hasTray && current.keepRunning}
          disabled={!hasTray}
        />
        {canStartAtLogin && <SettingToggle anchor="startAtLogin" setting="notifications.startAtLogin" />}
      </SettingGroup>
      <SettingGroup>
        <SettingToggle anchor="trackingToasts" setting="notifications.trackingToasts" />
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
