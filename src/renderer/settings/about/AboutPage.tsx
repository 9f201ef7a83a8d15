import { ExternalLink } from "lucide-react";
import { MAKER_SITE } from "../../../common/hosts";
import { useT } from "../../i18n/useT";
import { showIntroAgain } from "../../introduction/introStore";
import { showAllNews } from "../../introduction/whatsNewStore";
import { AppIcon } from "../../mascot/AppIcon";
import { useResponse } from "../../store/useResponse";
import { showFailure } from "../../toasts/showFailure";
import { Button } from "../../ui/Button";
import { openProductSite, openRoadmap } from "../../ui/openProductSite";

const LINKS = [
  { text: "settings.aboutWebsite", open: () => openProductSite("") },
  { text: "settings.aboutRoadmap", open: openRoadmap },
  { text: "settings.aboutPrivacy", open: () => openProductSite("/privacy") },
  { text: "settings.aboutCompany", open: () => void mail.shell.openExternal(MAKER_SITE).catch(showFailure) },
  { text: "whatsNew.help", open: () => openProductSite("/help/"), anchor: "help" },
] as const;

export function AboutPage() {
  const t = useT();
  const [version] = useResponse(() => mail.shell.appVersion());
  return (
    <div data-setting="about" className="flex flex-col items-start gap-4">
      <div className="flex items-center gap-4">
        <AppIcon size={56} />
        <div>
          <p className="selectable text-base font-medium">
            {t("settings.about", { version: version ?? "" })}
          </p>
          <p className="text-sm text-muted">{t("settings.aboutBlurb")}</p>
        </div>
      </div>
      <div className="-ml-2.5 flex flex-wrap">
        {LINKS.map(({ text, open, ...link }) => (
          <Button
            key={text}
            variant="quiet"
            size="sm"
            data-setting={"anchor" in link ? link.anchor : undefined}
            onClick={open}
          >
            {t(text)}
            <ExternalLink aria-hidden className="size-3.5" />
          </Button>
        ))}
      </div>
      <div className="flex flex-wrap gap-2">
        <Button data-setting="intro" onClick={showIntroAgain}>
          {t("intro.showAgain")}
        </Button>
        <Button data-setting="whatsNew" onClick={showAllNews}>
          {t("whatsNew.open")}
        </Button>
      </div>
    </div>
  );
}
