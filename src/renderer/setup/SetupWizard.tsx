import { CircleCheck, X } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef } from "react";
import { MAIL_PRESETS } from "../../common/mailPresets";
import { useT } from "../i18n/useT";
import { AppIcon } from "../mascot/AppIcon";
import { Peek } from "../mascot/Peek";
import { useStore } from "../store/store";
import { Button } from "../ui/Button";
import { keepFocusInside } from "../ui/Dialog";
import { IconButton } from "../ui/IconButton";
import { AccountForm } from "./AccountForm";
import { ProviderBadge } from "./ProviderBadge";
import { presentationOf } from "./presets";
import { type Setup, useSetup } from "./useSetup";

/** Leads from nothing to a connected mail account. */
export function SetupWizard({ onClose }: { onClose: () => void }) {
  const t = useT();
  const setup = useSetup();
  const firstRun = useStore((state) => state.accounts.length === 0);
  const { step, presetId } = setup.form;
  const close = () => {
    setup.leave();
    onClose();
  };

  const welcome = firstRun && step !== "done";
  const provider = presentationOf(presetId);
  const details =
    presetId === "other" ? t("wizard.connectOther") : t("wizard.connectTo", { provider: t(provider.name) });
  return (
    <Frame
      step={step}
      title={t(welcome ? "wizard.welcome" : "wizard.addAccount")}
      subtitle={step === "details" ? details : t("wizard.tagline")}
      onClose={close}
      onEscape={() => (setup.isBlocking() ? setup.cancel() : close())}
    >
      {step === "choose" && <ProviderList setup={setup} firstRun={firstRun} onSkip={close} />}
      {step === "details" && <AccountForm setup={setup} />}
      {step === "done" && (
        <div className="flex flex-col items-center gap-3 px-8 py-10 text-center">
          <CircleCheck aria-hidden className="size-16 text-success" strokeWidth={1.25} />
          <h3 className="text-xl font-semibold">{t("wizard.doneTitle")}</h3>
          <p className="max-w-sm text-base text-pretty text-muted">{t("wizard.done")}</p>
          <Button look="primary" size="lg" data-autofocus onClick={close} className="mt-3">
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
  const titleId = useId();
  const dialog = useRef<HTMLDivElement>(null);
  const escaped = useRef(onEscape);
  escaped.current = onEscape;

  // biome-ignore lint/correctness/useExhaustiveDependencies: each step has its own first control
  useEffect(() => {
    dialog.current?.querySelector<HTMLElement>("[data-autofocus]")?.focus();
  }, [step]);

  useEffect(() => {
    const onKey = (event: globalThis.KeyboardEvent) => {
      if (event.key !== "Escape" || event.defaultPrevented || useStore.getState().locked) return;
      event.preventDefault();
      event.stopPropagation();
      escaped.current();
    };
    const keepFocus = (event: FocusEvent) => {
      const outside = event.target instanceof Node && !dialog.current?.contains(event.target);
      if (outside && !useStore.getState().locked) dialog.current?.focus();
    };
    window.addEventListener("keydown", onKey, true);
    document.addEventListener("focusin", keepFocus);
    return () => {
      window.removeEventListener("keydown", onKey, true);
      document.removeEventListener("focusin", keepFocus);
    };
  }, []);

  return (
    <div className="animate-appear fixed inset-0 z-40 grid place-items-center bg-backdrop p-4">
      <div
        ref={dialog}
        role="dialog"
        aria-modal
        aria-labelledby={titleId}
        tabIndex={-1}
        onKeyDown={(event: KeyboardEvent) => event.key === "Tab" && keepFocusInside(dialog.current!, event)}
        className="animate-rise flex max-h-full w-full max-w-[33rem] flex-col overflow-hidden rounded-xl border bg-raised shadow-float focus-visible:outline-none"
      >
        <header className="flex shrink-0 items-center gap-3.5 border-b py-4 pr-3 pl-5">
          <AppIcon size={40} />
          <div className="min-w-0 flex-1">
            <h2 id={titleId} className="text-lg font-semibold">
              {title}
            </h2>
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
      </div>
    </div>
  );
}

interface ProviderListProps {
  setup: Setup;
  firstRun: boolean;
  onSkip: () => void;
}

function ProviderList({ setup, firstRun, onSkip }: ProviderListProps) {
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
          const { name, sub } = presentationOf(id);
          return (
            <button
              key={id}
              type="button"
              data-autofocus={position === 0 || undefined}
              onClick={() => setup.choose(id)}
              className="flex items-center gap-3 rounded-lg border px-3 py-2 text-left transition-colors hover:border-accent hover:bg-accent-soft"
            >
              <ProviderBadge id={id} />
              <span className="min-w-0 flex-1">
                <span className="block text-sm font-semibold">{t(name)}</span>
                <span className="block truncate text-xs text-muted">{t(sub)}</span>
              </span>
            </button>
          );
        })}
      </div>
      <p className="mt-3 text-xs text-pretty text-muted">{t("wizard.privacy")}</p>
      {firstRun && (
        <Button look="quiet" onClick={onSkip} className="mt-2 self-center">
          {t("wizard.later")}
        </Button>
      )}
    </div>
  );
}
