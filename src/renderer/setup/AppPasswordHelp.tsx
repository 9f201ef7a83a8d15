import { ExternalLink } from "lucide-react";
import type { MailPreset } from "../../common/records/sync";
import { useT } from "../i18n/useT";
import { presentationOf } from "./providerPresentation";

/** Explains how to get the app password that the provider requires instead of the normal one. */
export function AppPasswordHelp({ preset }: { preset: MailPreset }) {
  const t = useT();
  const { nameKey, noteKey } = presentationOf(preset.id);
  const provider = { provider: t(nameKey) };
  const open = (url: string | null) => () => {
    if (url) mail.shell.openExternal(url).catch(() => {});
  };
  return (
    <section className="rounded-lg bg-sunken px-3.5 py-3 text-xs">
      <h4 className="text-sm font-semibold">{t("wizard.help.title", provider)}</h4>
      <p className="mt-0.5 text-pretty text-muted">{t("wizard.help.why", provider)}</p>
      <ol className="mt-2 list-decimal space-y-1 pl-4">
        <li>
          {t("wizard.help.step1")}{" "}
          <LinkButton label={t("wizard.help.step1Link")} onClick={open(preset.twoStepUrl)} />
        </li>
        <li>
          {t("wizard.help.step2")}{" "}
          <LinkButton label={t("wizard.help.step2Link")} onClick={open(preset.appPasswordUrl)} />
        </li>
        <li>{t("wizard.help.step3")}</li>
      </ol>
      {noteKey && <p className="mt-2 text-pretty text-muted">{t(noteKey)}</p>}
    </section>
  );
}

function LinkButton({ label, onClick }: { label: string; onClick: () => void }) {
  return (
    <button
      type="button"
      onClick={onClick}
      className="font-medium whitespace-nowrap text-accent hover:underline"
    >
      {label}
      <ExternalLink aria-hidden className="ml-1 inline size-3" />
    </button>
  );
}
