import { type FormEvent, useCallback, useEffect, useState } from "react";
import type { LockState } from "../../../common/records/security";
import { useT } from "../../i18n/useT";
import { errorText } from "../../store/bridgeError";
import { useStore } from "../../store/store";
import { Button } from "../../ui/Button";
import { TextField } from "../../ui/TextField";
import { SettingGroup, SettingRow, SettingSelect, SettingSwitch } from "../SettingRow";
import { useSettings } from "../useSettings";

const PIN_MIN = 4;
const IDLE_MINUTES = [0, 1, 5, 10, 30, 60];

function tellError(error: unknown): void {
  useStore.getState().showToast(errorText(error));
}

/** Where the app lock gets its PIN and learns when to engage. */
export function AppLockSection() {
  const t = useT();
  const [lock, setLock] = useState<LockState | null>(null);
  const refresh = useCallback(() => mail.security.lockState().then(setLock), []);
  useEffect(() => void refresh(), [refresh]);
  const { settings, save } = useSettings();
  const { appLock } = settings;
  const change = (patch: Partial<typeof appLock>) => save({ appLock: { ...appLock, ...patch } });
  if (!lock) return null;

  const option = (key: "onStartup" | "onMinimize" | "clearClipboard") => ({
    anchor: key,
    label: t(`security.lock.${key}`),
    checked: appLock[key],
    disabled: !appLock.enabled,
    onChange: (on: boolean) => change({ [key]: on }),
  });

  return (
    <div data-setting="appLock">
      <h3 className="text-sm font-semibold">{t("security.lock.title")}</h3>
      <p className="pb-3 text-xs text-muted">
        {t("security.lock.hint")} {lock.helloAvailable && t("security.lock.helloAvailable")}
      </p>
      <SettingGroup>
        <PinForm
          key={String(lock.pinSet)}
          pinSet={lock.pinSet}
          onChanged={refresh}
          onRemoved={() => change({ enabled: false })}
        />
        <SettingSwitch
          anchor="lockEnabled"
          label={t("security.lock.enable")}
          checked={appLock.enabled}
          disabled={!lock.pinSet}
          onChange={(enabled) => change({ enabled })}
        />
        <SettingSwitch {...option("onStartup")} />
        <SettingSwitch {...option("onMinimize")} />
        <SettingSwitch {...option("clearClipboard")} />
        <SettingSelect
          anchor="lockIdle"
          label={t("security.lock.idle")}
          value={String(appLock.idleMinutes)}
          disabled={!appLock.enabled}
          options={IDLE_MINUTES.map((n) => ({
            value: String(n),
            label: n === 0 ? t("settings.off") : t("security.lock.minutes", { n }),
          }))}
          onChange={(n) => change({ idleMinutes: Number(n) })}
        />
      </SettingGroup>
      <Button
        disabled={!appLock.enabled || !lock.pinSet}
        onClick={() => void mail.security.lock().catch(tellError)}
      >
        {t("security.lock.lockNow")}
      </Button>
    </div>
  );
}

function PinForm({
  pinSet,
  onChanged,
  onRemoved,
}: {
  pinSet: boolean;
  onChanged: () => Promise<void>;
  onRemoved: () => void;
}) {
  const t = useT();
  const [open, setOpen] = useState(!pinSet);
  const [current, setCurrent] = useState("");
  const [pin, setPin] = useState("");
  const [again, setAgain] = useState("");
  const { showToast } = useStore.getState();

  const savePin = async (event: FormEvent) => {
    event.preventDefault();
    if (pin !== again) {
      showToast(t("security.err.pin-mismatch"));
      return;
    }
    try {
      await mail.security.setPin({ pin, ...(pinSet && { current }) });
    } catch (error) {
      tellError(error);
      return;
    }
    setCurrent("");
    setPin("");
    setAgain("");
    setOpen(false);
    showToast(t("security.lock.pinSaved"));
    await onChanged();
  };

  const removePin = async () => {
    if (!(await mail.security.clearPin(current))) {
      showToast(t("security.err.pin-current-wrong"));
      return;
    }
    onRemoved();
    await onChanged();
  };

  const currentField = pinSet && (
    <PinField label={t("security.lock.currentPin")} value={current} onChange={setCurrent} />
  );
  if (!open) {
    return (
      <SettingRow anchor="pin" label={t("security.lock.pinIsSet")}>
        <div className="flex flex-wrap items-end gap-2">
          <Button className="h-9" onClick={() => setOpen(true)}>
            {t("security.lock.changePin")}
          </Button>
          {currentField}
          <Button
            look="danger"
            className="h-9"
            disabled={current === ""}
            onClick={() => void removePin().catch(tellError)}
          >
            {t("security.lock.removePin")}
          </Button>
        </div>
      </SettingRow>
    );
  }
  return (
    <form onSubmit={(event) => void savePin(event)} className="flex flex-wrap items-end gap-3 py-3">
      {currentField}
      <PinField label={t("security.lock.newPin")} value={pin} onChange={setPin} />
      <PinField label={t("security.lock.confirmPin")} value={again} onChange={setAgain} />
      <Button type="submit" look="primary" className="h-9" disabled={pin.length < PIN_MIN}>
        {t("security.lock.savePin")}
      </Button>
      {pinSet && (
        <Button className="h-9" onClick={() => setOpen(false)}>
          {t("common.cancel")}
        </Button>
      )}
    </form>
  );
}

function PinField({
  label,
  value,
  onChange,
}: {
  label: string;
  value: string;
  onChange: (text: string) => void;
}) {
  return (
    <div className="w-36">
      <TextField
        type="password"
        autoComplete="off"
        label={label}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </div>
  );
}
