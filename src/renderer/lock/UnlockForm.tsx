import { Fingerprint, LockKeyhole } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { MessageKey } from "../../common/i18n/english";
import type { LockState } from "../../common/records/security";
import { useT } from "../i18n/useT";
import { AnnounceOnce } from "../ui/AnnounceOnce";
import { Button } from "../ui/Button";
import { Form } from "../ui/Form";
import { TextField } from "../ui/TextField";

const FOCUS_AFTER_MS = 50;

export function UnlockForm({ state, refresh }: { state: LockState; refresh: () => Promise<void> }) {
  const t = useT();
  const [pin, setPin] = useState("");
  const [failure, setFailure] = useState<MessageKey | null>(null);
  const [busy, setBusy] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const { helloAvailable, retryAfter } = state;
  const lockedOut = retryAfter > 0;

  /** The core lifts the lock itself, so only a refusal has to be shown here. */
  const attempt = async (unlock: () => Promise<boolean>, refusal: MessageKey) => {
    setBusy(true);
    try {
      if (await unlock()) return;
      setFailure(refusal);
      setPin("");
      await refresh();
    } finally {
      setBusy(false);
    }
  };

  const tryPin = async () => {
    if (pin === "" || busy || lockedOut) return;
    setFailure(null);
    await attempt(() => mail.security.unlockPin(pin), "lock.wrongPin");
  };
  // Windows Hello: a fingerprint, a face or the PIN of the computer.
  const tryHello = () => void attempt(() => mail.security.unlockHello(), "lock.helloFailed");

  // biome-ignore lint/correctness/useExhaustiveDependencies: asked once, when the lock engages
  useEffect(() => {
    if (helloAvailable) tryHello();
  }, []);

  useEffect(() => {
    if (busy || lockedOut) return;
    const timer = setTimeout(() => field.current?.focus(), FOCUS_AFTER_MS);
    return () => clearTimeout(timer);
  }, [busy, lockedOut]);

  useEffect(() => {
    if (!lockedOut) return;
    const timer = setInterval(() => void refresh(), 1000);
    return () => clearInterval(timer);
  }, [lockedOut, refresh]);

  return (
    <Form onSubmit={tryPin} className="animate-rise flex w-full max-w-72 flex-col items-center text-center">
      <span className="grid size-16 place-items-center rounded-full bg-accent-soft text-accent">
        <LockKeyhole aria-hidden className="size-7" />
      </span>
      <h1 id="lock-title" className="mt-5 text-xl font-semibold">
        {t("lock.title")}
      </h1>
      {helloAvailable && <p className="mt-1 text-sm text-pretty text-muted">{t("lock.subtitle")}</p>}
      <div className="mt-6 flex w-full flex-col gap-3">
        {/* Reserves space for a message, so that the button doesn't move. */}
        <div className="-mb-1.5 min-h-14.5">
          <TextField
            ref={field}
            type="password"
            inputMode="numeric"
            autoComplete="off"
            placeholder={t("lock.pinPlaceholder")}
            value={pin}
            disabled={busy || lockedOut}
            error={
              lockedOut ? (
                <AnnounceOnce>{t("lock.lockedOut", { n: retryAfter })}</AnnounceOnce>
              ) : (
                failure && t(failure)
              )
            }
            onChange={(event) => setPin(event.target.value)}
          />
        </div>
        <Button type="submit" variant="primary" size="lg" disabled={busy || lockedOut || pin === ""}>
          {t("lock.unlock")}
        </Button>
        {helloAvailable && (
          <Button size="lg" icon={Fingerprint} disabled={busy} onClick={tryHello}>
            {t("lock.useHello")}
          </Button>
        )}
      </div>
    </Form>
  );
}
