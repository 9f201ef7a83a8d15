import { ArrowLeft, Eye, EyeOff } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { presetById } from "../../common/mailPresets";
import { useT } from "../i18n/useT";
import { Button } from "../ui/Button";
import { IconButton } from "../ui/IconButton";
import { Spinner } from "../ui/Spinner";
import { TextField } from "../ui/TextField";
import { AppPasswordHelp } from "./AppPasswordHelp";
import { presentationOf } from "./presets";
import { ServerBox } from "./ServerBox";
import { SetupErrorBox } from "./SetupErrorBox";
import { FIELD_OF_ERROR, SERVER_ERRORS, type Setup, type SetupPhase } from "./useSetup";

const PHASE_TEXT = {
  detecting: "wizard.detecting",
  testing: "wizard.testing",
  adding: "wizard.adding",
  oauth: "wizard.waitingBrowser",
} as const satisfies Record<SetupPhase, string>;

const OAUTH_NAMES = { gmail: "Google", microsoft: "Microsoft" };

export function AccountForm({ setup }: { setup: Setup }) {
  const t = useT();
  const { form } = setup;
  const [showPassword, setShowPassword] = useState(false);
  const email = useRef<HTMLInputElement>(null);
  const password = useRef<HTMLInputElement>(null);
  const host = useRef<HTMLInputElement>(null);
  const preset = presetById(form.presetId);
  const { name, example } = presentationOf(form.presetId);
  const needsAppPassword = preset.appPasswordUrl !== null;
  const oauth = preset.oauth && setup.oauthAvailable[preset.oauth] ? preset.oauth : null;
  const blocking = setup.isBlocking();

  const { error } = form;
  useEffect(() => {
    if (!error) return;
    const field = FIELD_OF_ERROR[error.code];
    if (field === "email") email.current?.focus();
    if (field === "password") {
      password.current?.focus();
      password.current?.select();
    }
    if (SERVER_ERRORS.includes(error.code)) host.current?.focus();
  }, [error]);

  return (
    <form
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        void setup.connect();
      }}
      className="flex flex-col"
    >
      <div className="flex flex-col gap-3.5 px-5 py-4">
        {form.switchedTo && (
          <p className="rounded-lg bg-accent-soft px-3 py-2 text-sm">
            {t("wizard.switched", { provider: t(presentationOf(form.switchedTo).name) })}
          </p>
        )}
        {oauth && (
          <>
            <Button look="primary" size="lg" onClick={() => void setup.signIn(oauth)}>
              {t("wizard.signInWith", { provider: OAUTH_NAMES[oauth] })}
            </Button>
            <div className="flex items-center gap-3 text-xs text-muted">
              <hr className="flex-1" />
              {t("wizard.oauthOr")}
              <hr className="flex-1" />
            </div>
          </>
        )}
        <TextField
          ref={email}
          data-autofocus
          label={t("wizard.email")}
          type="email"
          autoComplete="email"
          spellCheck={false}
          placeholder={example}
          value={form.email}
          onChange={(event) => setup.setEmail(event.target.value)}
          onBlur={setup.settleEmail}
        />
        <TextField
          label={t("wizard.name")}
          autoComplete="name"
          placeholder={t("wizard.namePlaceholder")}
          value={form.name}
          onChange={(event) => setup.setName(event.target.value)}
        />
        {needsAppPassword && (
          <AppPasswordHelp preset={preset} providerName={t(name)} canSignIn={oauth !== null} />
        )}
        <TextField
          ref={password}
          label={t(needsAppPassword ? "wizard.appPassword" : "wizard.password")}
          hint={needsAppPassword ? undefined : t("wizard.passwordHintOther")}
          type={showPassword ? "text" : "password"}
          autoComplete="current-password"
          spellCheck={false}
          placeholder={needsAppPassword ? "abcd efgh ijkl mnop" : undefined}
          value={form.password}
          onChange={(event) => setup.setPassword(event.target.value)}
          trailing={
            <IconButton
              size="sm"
              icon={showPassword ? EyeOff : Eye}
              label={t(showPassword ? "wizard.hidePassword" : "wizard.showPassword")}
              aria-pressed={showPassword}
              onClick={() => setShowPassword(!showPassword)}
              className="-mr-1"
            />
          }
        />
        <ServerBox setup={setup} host={host} />
      </div>
      <footer className="sticky bottom-0 flex flex-col gap-2.5 border-t bg-raised px-5 py-3.5">
        {error && <SetupErrorBox key={error.code} error={error} form={form} />}
        {form.phase && (
          <p aria-live="polite" className="flex items-center gap-2 text-sm text-muted">
            <Spinner />
            {t(PHASE_TEXT[form.phase])}
          </p>
        )}
        <div className="flex justify-between">
          {blocking ? (
            <Button onClick={setup.cancel}>{t("wizard.cancel")}</Button>
          ) : (
            <Button icon={ArrowLeft} onClick={setup.back}>
              {t("wizard.back")}
            </Button>
          )}
          <Button
            type="submit"
            look="primary"
            aria-disabled={blocking || undefined}
            className="min-w-28 aria-disabled:opacity-60"
          >
            {blocking && <Spinner className="text-current!" />}
            {t("wizard.connect")}
          </Button>
        </div>
      </footer>
    </form>
  );
}
