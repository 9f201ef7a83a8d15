import { type ReactNode, useState } from "react";
import { useT } from "../../i18n/useT";
import { Button } from "../../ui/Button";
import { Form } from "../../ui/Form";
import { onEscape } from "../../ui/onEscape";
import { TextField } from "../../ui/TextField";
import { useBusy } from "../../ui/useBusy";

interface SecretFormProps {
  label: string;
  submitLabel: string;
  /** Replaces `submitLabel` while the form is busy. */
  busyLabel?: string;
  /** The form closes when this succeeds, and stays open if it fails. */
  onSubmit: (secret: string) => Promise<unknown>;
  onClose: () => void;
  /** Shown before the input field. */
  children?: ReactNode;
}

/** Asks for the password or passphrase that a key or certificate needs. */
export function SecretForm({
  label,
  submitLabel,
  busyLabel = submitLabel,
  onSubmit,
  onClose,
  children,
}: SecretFormProps) {
  const t = useT();
  const [secret, setSecret] = useState("");
  const [busy, run] = useBusy();
  const send = async () => {
    await onSubmit(secret);
    onClose();
  };
  return (
    <Form onSubmit={() => run(send)} onKeyDown={onEscape(onClose)} className="flex items-center gap-2">
      {children}
      <TextField
        autoFocus
        type="password"
        placeholder={label}
        value={secret}
        onChange={(event) => setSecret(event.target.value)}
      />
      <Button type="submit" variant="primary" disabled={busy}>
        {busy ? busyLabel : submitLabel}
      </Button>
      <Button onClick={onClose}>{t("common.cancel")}</Button>
    </Form>
  );
}
