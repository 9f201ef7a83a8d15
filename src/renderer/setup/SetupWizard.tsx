import { CircleCheck, X } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { MAIL_PRESETS } from "../../common/mailPresets";
import { useT } from "../i18n/useT";
import { AppIcon } from "../mascot/AppIcon";
import { Peek } from "../mascot/Peek";
import { useStore } from "../store/store";
import { useResponse } from "../store/useResponse";
import { Button } from "../ui/Button";
import { IconButton } from "../ui/IconButton";
import { Modal, ModalTitle } from "../ui/Modal";
import { AccountForm } from "./AccountForm";
import { presentationOf } from "./providerPresentation";
import { isConnecting } from "./setupForm";
import { cancelConnecting, chooseProvider } from "./setupSteps";
import { resetSetup, useSetupForm } from "./setupStore";

/** Guides the user through connecting a mail account. */
export function SetupWizard({ onClose }: { onClose: () => void }) {
  const t = useT();
  const form = useSetupForm();
  /** The providers that support browser sign-in. */
  const [oauthAvailable] = useResponse(() => mail.accounts.oauthAvailable());
  const firstRun = useStore((state) => state.accounts.length === 0);
  const { step, presetId } = form;
  useEffect(() => resetSetup, []);

  const isWelcome = firstRun && step !== "done";
  const provider = presentationOf(presetId);
  const detailsSubtitle =
    presetId === "other"
      ? t("wizard.connectOther")
      : t("wizard.connectTo", { provider: t(provider.nameKey) });
  return (
    <Frame
      step={step}
      title={t(isWelcome ? "wizard.welcome" : "wizard.addAccount")}
      subtitle={step === "details" ? detailsSubtitle : t("wizard.tagline")}
      onClose={onClose}
      onEscape={() => (isConnecting(form) ? cancelConnecting() : onClose())}
    >
      {step === "choose" && <ProviderList firstRun={firstRun} onSkip={onClose} />}
      {step === "details" && <AccountForm oauthAvailable={oauthAvailable} />}
      {step === "done" && (
        <div className="flex flex-col items-center gap-3 px-8 py-10 text-center">
          <CircleCheck aria-hidden className="size-16 text-success" strokeWidth={1.25} />
          <h3 className="text-xl font-semibold">{t("wizard.doneTitle")}</h3>
          <p className="max-w-sm text-base text-pretty text-muted">{t("wizard.done")}</p>
          <Button variant="primary" size="lg" data-autofocus onClick={onClose} className="mt-3">
            {t("wizard.openInbox")}
          </Button>
        </div>
      )}
    </Frame>
  );
}

interface FrameProps {
  step: string;
  title: string;
  subtitle: string;
  onClose: () => void;
  onEscape: () => void;
  children: ReactNode;
}

function Frame({ step, title, subtitle, onClose, onEscape, children }: FrameProps) {
  const t = useT();
  return (
    <Modal
      refocusKey={step}
      onClose={onEscape}
      closesOnOutsideClick={false}
      position="grid place-items-center p-4"
      className="animate-rise flex max-h-full w-full max-w-[33rem] flex-col overflow-hidden rounded-xl border bg-raised shadow-float"
    >
      <header className="flex shrink-0 items-center gap-3.5 border-b py-4 pr-3 pl-5">
        <AppIcon size={40} />
        <div className="min-w-0 flex-1">
          <ModalTitle className="text-lg font-semibold">{title}</ModalTitle>
          <p className="text-sm text-pretty text-muted">{subtitle}</p>
        </div>
        <IconButton
          icon={X}
          label={t("wizard.close")}
          data-tip={t("wizard.closeEsc")}
          onClick={onClose}
          className="self-start"
        />
      </header>
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">{children}</div>
    </Modal>
  );
}

interface ProviderListProps {
  firstRun: boolean;
  onSkip: () => void;
}

function ProviderList({ firstRun, onSkip }: ProviderListProps) {
  const t = useT();
  return (
    <div className="flex flex-col px-5 pt-4 pb-5">
      {firstRun && (
        <div className="mb-2 self-center [@media(max-height:660px)]:hidden">
          <Peek pose="waving" size={96} />
        </div>
      )}
      <h3 className="mb-2 text-base font-semibold">{t("wizard.chooseTitle")}</h3>
      <div className="flex flex-col gap-1.5">
        {MAIL_PRESETS.map(({ id }, position) => {
          const { nameKey, subtitleKey, letter, colors } = presentationOf(id);
          return (
            <button
              key={id}
              type="button"
              data-autofocus={position === 0 || undefined}
              onClick={() => chooseProvider(id)}
              className="flex items-center gap-3 rounded-lg border px-3 py-2 text-left transition-colors hover:border-accent hover:bg-accent-soft"
            >
              <span
                aria-hidden
                className={`grid size-9 shrink-0 place-items-center rounded-lg text-base font-bold ${colors}`}
              >
                {letter}
              </span>
              <span className="min-w-0 flex-1">
                <span className="block text-sm font-semibold">{t(nameKey)}</span>
                <span className="block truncate text-xs text-muted">{t(subtitleKey)}</span>
              </span>
            </button>
          );
        })}
      </div>
      <p className="mt-3 text-xs text-pretty text-muted">{t("wizard.privacy")}</p>
      {firstRun && (
        <Button variant="quiet" onClick={onSkip} className="mt-2 self-center">
          {t("wizard.later")}
        </Button>
      )}
    </div>
  );
}
