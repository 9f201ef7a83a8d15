import { ArrowLeft, Eye, EyeOff } from "lucide-react";
import { type RefObject, useEffect, useRef, useState } from "react";
import { presetById } from "../../common/mailPresets";
import type { OAuthProvider } from "../../common/records/sync";
import { useT } from "../i18n/useT";
import { Button } from "../ui/Button";
import { Form } from "../ui/Form";
import { IconButton } from "../ui/IconButton";
import { restoreLostFocus } from "../ui/restoreLostFocus";
import { Spinner } from "../ui/Spinner";
import { TextField } from "../ui/TextField";
import { AppPasswordHelp } from "./AppPasswordHelp";
import { presentationOf } from "./providerPresentation";
import { ServerBox } from "./ServerBox";
import { SetupErrorBox } from "./SetupErrorBox";
import {
  EMAIL_ERRORS,
  isConnecting,
  needsAppPassword,
  needsBrowserSignIn,
  PASSWORD_ERRORS,
  SERVER_ERRORS,
  type SetupForm,
  type SetupPhase,
} from "./setupForm";
import { cancelConnecting, connectAccount, goBack, onEmailEntered, signIn } from "./setupSteps";
import { setEmail, setName, setPassword, useSetupForm } from "./setupStore";

const PHASE_TEXT = {
  detecting: "wizard.detecting",
  testing: "wizard.testing",
  adding: "wizard.adding",
  oauth: "wizard.waitingBrowser",
} as const satisfies Record<SetupPhase, string>;

const OAUTH_NAMES = { gmail: "Google", microsoft: "Microsoft" };

export function AccountForm({ oauthAvailable }: { oauthAvailable: Record<OAuthProvider, boolean> | null }) {
  const t = useT();
  const { presetId, switchedTo } = useSetupForm();
  const { oauth } = presetById(presetId);
  const canSignIn = oauth && oauthAvailable?.[oauth];
  const takesPassword = !needsBrowserSignIn(presetId);
  return (
    <Form
      noValidate
      // Not awaited: after Cancel, the user can connect again at once.
      onSubmit={() => void connectAccount()}
      className="flex min-h-0 flex-col"
    >
      <div ref={restoreLostFocus} className="flex min-h-0 flex-col gap-3.5 overflow-y-auto px-5 py-4">
        {switchedTo && (
          <p className="rounded-lg bg-accent-soft px-3 py-2 text-sm">
            {t("wizard.switched", { provider: t(presentationOf(switchedTo).nameKey) })}
          </p>
        )}
        {canSignIn && (
          <Button
            variant="primary"
            size="lg"
            data-autofocus={!takesPassword || undefined}
            onClick={() => void signIn(oauth)}
          >
            {t("wizard.signInWith", { provider: OAUTH_NAMES[oauth] })}
          </Button>
        )}
        {canSignIn && takesPassword && (
          <div className="flex items-center gap-3 text-xs text-muted">
            <hr className="flex-1" />
            {t("wizard.oauthOr")}
            <hr className="flex-1" />
          </div>
        )}
        {takesPassword && <PasswordSignIn />}
        {!takesPassword && !canSignIn && (
          <p className="text-sm text-pretty">{t("wizard.help.outlookNote")}</p>
        )}
      </div>
      <FormFoot />
    </Form>
  );
}

function PasswordSignIn() {
  const t = useT();
  const form = useSetupForm();
  const { email, password, imapHost, smtpHost } = useErrorFocus(form);
  const preset = presetById(form.presetId);
  return (
    <>
      <TextField
        ref={email}
        data-autofocus
        label={t("wizard.email")}
        type="email"
        autoComplete="email"
        spellCheck={false}
        placeholder={`you@${preset.domains[0] ?? "example.com"}`}
        value={form.email}
        onChange={(event) => setEmail(event.target.value)}
        onBlur={onEmailEntered}
      />
      <TextField
        label={t("wizard.name")}
        autoComplete="name"
        placeholder={t("wizard.namePlaceholder")}
        value={form.name}
        onChange={(event) => setName(event.target.value)}
      />
      {needsAppPassword(preset.id) && <AppPasswordHelp preset={preset} />}
      <PasswordField field={password} />
      <ServerBox imapHostRef={imapHost} smtpHostRef={smtpHost} />
    </>
  );
}

/** Focuses the field that a new error refers to. Returns the refs to attach to the fields. */
function useErrorFocus({ error, servers }: SetupForm) {
  const email = useRef<HTMLInputElement>(null);
  const password = useRef<HTMLInputElement>(null);
  const imapHost = useRef<HTMLInputElement>(null);
  const smtpHost = useRef<HTMLInputElement>(null);
  const isOutgoing = error?.stage === "smtp" || (error?.code === "host-required" && servers.imap.host !== "");
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new error moves the focus
  useEffect(() => {
    if (!error) return;
    if (EMAIL_ERRORS.includes(error.code)) email.current?.focus();
    if (PASSWORD_ERRORS.includes(error.code)) {
      password.current?.focus();
      password.current?.select();
    }
    if (SERVER_ERRORS.includes(error.code)) (isOutgoing ? smtpHost : imapHost).current?.focus();
  }, [error]);
  return { email, password, imapHost, smtpHost };
}

function PasswordField({ field }: { field: RefObject<HTMLInputElement | null> }) {
  const t = useT();
  const [visible, setVisible] = useState(false);
  const { password, presetId } = useSetupForm();
  const isAppPassword = needsAppPassword(presetId);
  return (
    <TextField
      ref={field}
      label={t(isAppPassword ? "wizard.appPassword" : "wizard.password")}
      hint={isAppPassword ? undefined : t("wizard.passwordHintOther")}
      type={visible ? "text" : "password"}
      autoComplete="current-password"
      spellCheck={false}
      placeholder={isAppPassword ? "abcd efgh ijkl mnop" : undefined}
      value={password}
      onChange={(event) => setPassword(event.target.value)}
      trailing={
        <IconButton
          size="sm"
          icon={visible ? EyeOff : Eye}
          label={t(visible ? "wizard.hidePassword" : "wizard.showPassword")}
          aria-pressed={visible}
          onClick={() => setVisible(!visible)}
          className="-mr-1"
        />
      }
    />
  );
}

/** The progress, any error, and the buttons to continue or go back. */
function FormFoot() {
  const t = useT();
  const form = useSetupForm();
  const { error, phase } = form;
  const isBusy = isConnecting(form);
  return (
    <footer className="flex shrink-0 flex-col gap-2.5 border-t px-5 py-3.5">
      {error && <SetupErrorBox key={error.code} error={error} form={form} />}
      {phase && (
        <p aria-live="polite" className="flex items-center gap-2 text-sm text-muted">
          <Spinner />
          {t(PHASE_TEXT[phase])}
        </p>
      )}
      <div className="flex justify-between">
        {isBusy ? (
          <Button onClick={cancelConnecting}>{t("wizard.cancel")}</Button>
        ) : (
          <Button icon={ArrowLeft} onClick={goBack}>
            {t("wizard.back")}
          </Button>
        )}
        {!needsBrowserSignIn(form.presetId) && (
          <Button type="submit" variant="primary" aria-disabled={isBusy} className="min-w-28">
            {isBusy && <Spinner className="text-current!" />}
            {t("wizard.connect")}
          </Button>
        )}
      </div>
    </footer>
  );
}
