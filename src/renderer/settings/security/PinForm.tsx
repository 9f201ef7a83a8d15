import { useState } from "react";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { showFailure } from "../../toasts/showFailure";
import { Button } from "../../ui/Button";
import { Form } from "../../ui/Form";
import { onEscape } from "../../ui/onEscape";
import { TextField } from "../../ui/TextField";
import { SettingRow } from "../SettingRow";

const PIN_MIN = 4;

export function PinForm({
  pinSet,
  onChanged,
  onRemoved,
}: {
  pinSet: boolean;
  onChanged: () => void;
  onRemoved: () => void;
}) {
  const t = useT();
  const [open, setOpen] = useState(!pinSet);
  const [current, setCurrent] = useState("");
  const [pin, setPin] = useState("");
  const [again, setAgain] = useState("");
  const { showToast } = useStore.getState();

  const savePin = async () => {
    if (pin !== again) return showToast(t("security.err.pin-mismatch"));
    await mail.security.setPin({ pin, ...(pinSet && { current }) });
    setCurrent("");
    setPin("");
    setAgain("");
    setOpen(false);
    showToast(t("security.lock.pinSaved"));
    onChanged();
  };

  const removePin = async () => {
    if (!(await mail.security.clearPin(current))) return showToast(t("security.err.pin-current-wrong"));
    onRemoved();
    onChanged();
  };

  const currentField = pinSet && (
    <PinField label={t("security.lock.currentPin")} value={current} onChange={setCurrent} />
  );
  if (!open) {
    return (
      <SettingRow anchor="pin">
        <Button onClick={() => setOpen(true)}>{t("security.lock.changePin")}</Button>
        {/* On a line of its own, since the field is for this button only. */}
        <div className="flex w-full items-end justify-end gap-2">
          {currentField}
          <Button
            variant="danger"
            className="h-9"
            disabled={current === ""}
            onClick={() => void removePin().catch(showFailure)}
          >
            {t("security.lock.removePin")}
          </Button>
        </div>
      </SettingRow>
    );
  }
  return (
    <Form
      onSubmit={savePin}
      onKeyDown={onEscape(() => setOpen(!pinSet))}
      className="flex flex-wrap items-end gap-3 py-3"
    >
      {currentField}
      <PinField label={t("security.lock.newPin")} value={pin} onChange={setPin} />
      <PinField label={t("security.lock.confirmPin")} value={again} onChange={setAgain} />
      <Button type="submit" variant="primary" className="h-9" disabled={pin.length < PIN_MIN}>
        {t("security.lock.savePin")}
      </Button>
      {pinSet && (
        <Button className="h-9" onClick={() => setOpen(false)}>
          {t("common.cancel")}
        </Button>
      )}
    </Form>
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
    <div className="w-28">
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
