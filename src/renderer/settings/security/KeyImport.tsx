import { useState } from "react";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { Button } from "../../ui/Button";
import { Form } from "../../ui/Form";
import { TextArea, TextField } from "../../ui/TextField";
import { useBusy } from "../../ui/useBusy";
import { confirmKeyOwners } from "./confirmKeyOwners";

export function KeyImport() {
  const t = useT();
  const [armored, setArmored] = useState("");
  const [passphrase, setPassphrase] = useState("");
  const [busy, run] = useBusy();
  const text = armored.trim();
  const importKeys = async () => {
    // Without a pasted key, the core lets the user choose a file.
    const keys = await mail.security.pgpImport({
      ...(text && { armored: text }),
      passphrase: passphrase || null,
    });
    if (keys.length === 0) return;
    setArmored("");
    setPassphrase("");
    useStore.getState().showToast(t("security.pgp.imported"));
    await confirmKeyOwners(keys);
  };
  return (
    <Form onSubmit={() => run(importKeys)} className="flex flex-col gap-2">
      <TextArea
        placeholder={t("security.pgp.pasteKey")}
        className="font-mono text-xs placeholder:font-sans"
        value={armored}
        onChange={(event) => setArmored(event.target.value)}
      />
      <div className="flex gap-2">
        <TextField
          type="password"
          placeholder={t("security.pgp.passphraseIfSecret")}
          value={passphrase}
          onChange={(event) => setPassphrase(event.target.value)}
        />
        <Button type="submit" disabled={busy} className="h-9">
          {t(text ? "security.pgp.import" : "security.pgp.importFile")}
        </Button>
      </div>
    </Form>
  );
}
