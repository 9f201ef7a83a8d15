import { useT } from "../i18n/useT";
import { Peek } from "../mascot/Peek";
import { Button } from "../ui/Button";
import { Dialog } from "../ui/Dialog";
import { openHelp } from "../ui/openProductSite";
import { featuresByVersion, type NewFeature } from "./newFeatures";
import { closeNews, useWhatsNew } from "./whatsNewStore";

/** The program's former name, which long-time users know it by. */
const NEWS_VALUES = { old: "RU47 Dure" };

export function WhatsNew() {
  const t = useT();
  const { mode, news } = useWhatsNew();
  if (mode === "all") {
    return (
      <News title={t("whatsNew.allTitle")}>
        {featuresByVersion().map((group) => (
          <FeatureList
            key={group.version}
            title={t("whatsNew.version", { version: group.version })}
            features={group.features}
          />
        ))}
      </News>
    );
  }
  const { features, version } = news!;
  const announced = features.find((feature) => "announcement" in feature);
  if (!announced) {
    return (
      <News title={t("whatsNew.title", { version })}>
        <p className="pb-3 text-muted">{t("whatsNew.subtitle")}</p>
        <FeatureList features={features} />
      </News>
    );
  }
  const others = features.filter((feature) => feature !== announced);
  return (
    <News title={t(`whatsNew.${announced.id}.title`)}>
      <div className="flex flex-col items-center gap-2 pb-4 text-center">
        <Peek pose="celebrating" size={112} />
        <p>{t(`whatsNew.${announced.id}.text`, NEWS_VALUES)}</p>
        <p className="text-muted">{t(`whatsNew.${announced.id}.note`)}</p>
        <LearnMore feature={announced} />
      </div>
      {others.length > 0 && <FeatureList title={t("whatsNew.alsoNew")} features={others} />}
    </News>
  );
}

function News({ title, children }: { title: string; children: React.ReactNode }) {
  const t = useT();
  return (
    <Dialog
      title={title}
      // It opens above any sheet.
      layer="dialog"
      width="max-w-lg"
      onClose={closeNews}
      footer={
        <Button variant="primary" data-autofocus className="w-full" onClick={closeNews}>
          {t("whatsNew.continue")}
        </Button>
      }
    >
      {children}
    </Dialog>
  );
}

function FeatureList({ title, features }: { title?: string; features: readonly NewFeature[] }) {
  const t = useT();
  return (
    <section className="pb-3">
      {title && <h3 className="pb-1 text-xs font-medium text-muted">{title}</h3>}
      <ul className="divide-y">
        {features.map((feature) => {
          const { id, icon: Icon } = feature;
          return (
            <li key={id} data-id={id} className="flex items-start gap-3 py-2.5">
              <span className="grid size-8 shrink-0 place-items-center rounded-md bg-selected text-accent">
                <Icon aria-hidden className="size-4" />
              </span>
              <div className="min-w-0 flex-1">
                <p className="font-medium">{t(`whatsNew.${id}.title`)}</p>
                <p className="text-pretty text-muted">{t(`whatsNew.${id}.text`, NEWS_VALUES)}</p>
              </div>
              <LearnMore feature={feature} />
            </li>
          );
        })}
      </ul>
    </section>
  );
}

function LearnMore({ feature: { id, help } }: { feature: NewFeature }) {
  const t = useT();
  return (
    <Button
      variant="quiet"
      size="sm"
      data-help={help}
      aria-label={t("whatsNew.learnMoreAbout", { title: t(`whatsNew.${id}.title`) })}
      onClick={() => openHelp(help)}
    >
      {t("whatsNew.learnMore")}
    </Button>
  );
}
