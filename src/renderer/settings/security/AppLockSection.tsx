import { useT } from "../../i18n/useT";
import { editSettingsPart } from "../../store/edits";
import { useResponse } from "../../store/useResponse";
import { showFailure } from "../../toasts/showFailure";
import { Button } from "../../ui/Button";
import { SettingGroup, SettingSelect, SettingSwitch } from "../SettingRow";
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

  const switchProps = (key: "onStartup" | "onMinimize" | "clearClipboard") => ({
    anchor: key,
    checked: appLock[key],
    disabled: !isOn,
    onChange: (on: boolean) => change({ [key]: on }),
  });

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
      <SettingSwitch
        anchor="lockEnabled"
        checked={isOn}
        disabled={!lock.pinSet}
        onChange={(enabled) => change({ enabled })}
      />
      <SettingSwitch {...switchProps("onStartup")} />
      <SettingSwitch {...switchProps("onMinimize")} />
      <SettingSwitch {...switchProps("clearClipboard")} />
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
