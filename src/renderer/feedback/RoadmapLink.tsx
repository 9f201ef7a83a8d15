import { ExternalLink } from "lucide-react";
import { useT } from "../i18n/useT";
import { Button } from "../ui/Button";
import { openRoadmap } from "../ui/openProductSite";

export function RoadmapLink() {
  const t = useT();
  return (
    <Button variant="quiet" className="-ml-2" onClick={openRoadmap}>
      {t("fr.seeRoadmap")}
      <ExternalLink aria-hidden className="size-3.5" />
    </Button>
  );
}
