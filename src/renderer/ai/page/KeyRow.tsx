import { KeyRound, ShieldCheck } from "lucide-react";
import { useId, useRef, useState } from "react";
import type { ProviderCatalogEntry } from "../../../common/records/ai";
import { useT } from "../../i18n/useT";
import { SettingRow } from "../../settings/SettingRow";
import { useStore } from "../../store/store";
import { showFailure } from "../../toasts/showFailure";
import { Button } from "../../ui/Button";
import { isEnter } from "../../ui/isEnter";
import { TextField } from "../../ui/TextField";

const KEY_MASK = "•".repeat(12);

interface KeyRowProps {
  info: ProviderCatalogEntry;
  isStored: boolean;
  onChanged: () => void;
}

/**
 * A service's API key. The core stores it as a secret and never returns it; this row only shows whether there
 * is one.
 */
export function KeyRow({ info, isStored, onChanged }: KeyRowProps) {
  const t = useT();
  const id = useId();
  const field = useRef<HTMLInputElement>(null);
  const [typedKey, setTypedKey] = useState("");
  const save = async () => {
    if (!typedKey.trim()) return;
    try {
      await mail.ai.setKey(info.id, typedKey);
      // The button is disabled once the field is empty, and would lose the focus.
      field.current?.focus();
      setTypedKey("");
      useStore.getState().showToast(t("ai.keySaved"));
      onChanged();
    } catch (error) {
      showFailure(error);
    }
  };
  const remove = () => mail.ai.clearKey(info.id).then(onChanged, showFailure);
  return (
    <SettingRow
      anchor={null}
      label={t("ai.apiKey")}
      labelFor={id}
      hint={t(info.keyUrl ? "ai.apiKeyHint" : "ai.apiKeyOptional")}
    >
      <div className="flex min-w-0 flex-col gap-1.5">
        <div className="flex flex-wrap gap-2">
          <div className="w-80">
            <TextField
              ref={field}
              id={id}
              type="password"
              autoComplete="off"
              className="h-8!"
              value={typedKey}
              placeholder={isStored ? KEY_MASK : info.keyHint || t("ai.apiKeyAny")}
              onChange={(event) => setTypedKey(event.target.value)}
              onKeyDown={(event) => isEnter(event) && void save()}
            />
          </div>
          <Button icon={KeyRound} disabled={!typedKey.trim()} onClick={() => void save()}>
            {t("ai.saveKey")}
          </Button>
          {isStored && <Button onClick={() => void remove()}>{t("ai.clearKey")}</Button>}
        </div>
        <p aria-live="polite" className="flex items-center gap-1.5 text-xs text-muted">
          {isStored && <ShieldCheck aria-hidden className="size-3.5 text-success" />}
          {t(isStored ? "ai.keyStored" : "ai.keyNotStored")}
          {info.keyUrl && (
            <>
              <span aria-hidden>·</span>
              <button
                type="button"
                className="font-medium text-accent hover:underline"
                onClick={() => mail.shell.openExternal(info.keyUrl).catch(showFailure)}
              >
                {t("ai.getKey")}
              </button>
            </>
          )}
        </p>
      </div>
    </SettingRow>
  );
}
