import { useT } from "../../i18n/useT";
import { editSettingsPart } from "../../store/edits";
import { useResponse } from "../../store/useResponse";
import { showFailure } from "../../toasts/showFailure";
import { Button } from "../../ui/Button";
import { SettingGroup, SettingSelect } from "../SettingRow";
import { SettingToggle } from "../SettingToggle";
import { useSettings } from "../useSettings";
import { PinForm } from "./PinForm";

const IDLE_MINUTES = [0, 1, 5, 10, 30, 60];

/** Sets the app lock's PIN and when it engages. */
export function AppLockSection() {
  const t = useT();
  const [lock, refresh] = useResponse(() => mail.security.lockState());
  const { appLock } = useSettings();
  const change = (patch: Partial<typeof appLock>) => editSettingsPart("appLock", () => patch);
  if (!lock) return null;
  // Without a PIN, for example after a forgotten one was reset, the app can't lock.
  const isOn = appLock.enabled && lock.pinSet;

  return (
    <SettingGroup
      anchor="appLock"
      hint={
        <>
          {t("security.lock.hint")} {lock.helloAvailable && t("security.lock.helloAvailable")}
        </>
      }
    >
      <PinForm
        key={String(lock.pinSet)}
        pinSet={lock.pinSet}
        onChanged={refresh}
        onRemoved={() => change({ enabled: false })}
      />
      <SettingToggle anchor="lockEnabled" setting="appLock.enabled" checked={isOn} disabled={!lock.pinSet} />
      <SettingToggle anchor="onStartup" setting="appLock.onStartup" disabled={!isOn} />
      <SettingToggle anchor="onMinimize" setting="appLock.onMinimize" disabled={!isOn} />
      <SettingToggle anchor="clearClipboard" setting="appLock.clearClipboard" disabled={!isOn} />
      <SettingSelect
        anchor="lockIdle"
        value={String(appLock.idleMinutes)}
        disabled={!isOn}
        options={IDLE_MINUTES.map((n) => ({
          value: String(n),
          label: n === 0 ? t("settings.off") : t("security.lock.minutes", { n }),
        }))}
        onChange={(n) => change({ idleMinutes: Number(n) })}
      />
      <div className="py-3">
        <Button disabled={!isOn} onClick={() => void mail.security.lock().catch(showFailure)}>
          {t("security.lock.lockNow")}
        </Button>
      </div>
    </SettingGroup>
  );
}
