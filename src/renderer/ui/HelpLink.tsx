import { CircleHelp } from "lucide-react";
import { useT } from "../i18n/useT";
import { openHelp } from "./openProductSite";

/** Opens a page of the manual in the system's browser. */
export function HelpLink({ slug }: { slug: string }) {
  const t = useT();
  return (
    <button
      type="button"
      data-help={slug}
      onClick={(event) => {
        event.stopPropagation();
        openHelp(slug);
      }}
      className="inline-flex items-center gap-1.5 rounded-sm align-bottom text-xs text-muted hover:text-ink"
    >
      <CircleHelp aria-hidden className="size-3.5" />
      {t("whatsNew.howItWorks")}
    </button>
  );
}
