import { Check, Cloud, Cpu, KeyRound } from "lucide-react";
import { HOSTS } from "../../../common/hosts";
import type { AiPreferences } from "../../../common/records/settings";
import { useT } from "../../i18n/useT";
import { Button } from "../../ui/Button";
import { classes } from "../../ui/classes";

const ICONS = { local: Cpu, nuvelo: Cloud, byok: KeyRound };
const FACTS = ["how", "where", "cost", "limits", "quality"] as const;

interface OptionCardProps {
  mode: AiPreferences["mode"];
  active: boolean;
  suggested: boolean;
  onChoose: () => void;
}

/** One of the places where AI can run. When the cards are side by side, their rows line up. */
export function OptionCard({ mode, active, suggested, onChoose }: OptionCardProps) {
  const t = useT();
  const Icon = ICONS[mode];
  const address = new URL(HOSTS.ai).host;
  return (
    <article
      aria-label={t(`aip.${mode}.title`)}
      className={classes(
        "grid content-start gap-x-5 gap-y-2.5 rounded-xl border p-4 text-sm @lg:grid-cols-2 @3xl:row-span-7 @3xl:grid-cols-1 @3xl:grid-rows-subgrid",
        active ? "border-accent ring-1 ring-accent" : "border-line-strong",
      )}
    >
      <header className="flex items-start gap-2.5 @lg:col-span-full">
        <Icon
          aria-hidden
          className={classes("mt-0.5 size-5 shrink-0", active ? "text-accent" : "text-muted")}
        />
        <div className="min-w-0 flex-1">
          <h2 className="font-semibold">{t(`aip.${mode}.title`)}</h2>
          <p className="text-xs text-muted">{t(`aip.${mode}.tag`)}</p>
        </div>
        {(active || suggested) && (
          <span className="inline-flex items-center gap-1 text-xs font-medium text-accent">
            {active && <Check aria-hidden className="size-3.5" />}
            {t(active ? "aip.active" : "aip.suggested")}
          </span>
        )}
      </header>
      {FACTS.map((fact) => (
        <div key={fact}>
          <h3 className="text-xs font-medium text-muted">{t(`aip.${fact}`)}</h3>
          <p className="text-pretty wrap-anywhere">{t(`aip.${mode}.${fact}`, { address })}</p>
        </div>
      ))}
      <Button
        variant={active ? "plain" : "primary"}
        icon={active ? Check : undefined}
        aria-label={`${t(active ? "aip.inUse" : "aip.use")}: ${t(`aip.${mode}.title`)}`}
        aria-disabled={active}
        onClick={active ? undefined : onChoose}
        className="self-end justify-self-start @3xl:justify-self-stretch"
      >
        {t(active ? "aip.inUse" : "aip.use")}
      </Button>
    </article>
  );
}
