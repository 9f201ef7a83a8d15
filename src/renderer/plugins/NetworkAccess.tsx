import { Globe } from "lucide-react";
import { useT } from "../i18n/useT";

/** Which hosts a plug-in may reach. */
export function NetworkAccess({ domains = [] }: { domains?: readonly string[] }) {
  const t = useT();
  return (
    <p className="flex items-start gap-2 text-muted">
      <Globe aria-hidden className="mt-0.5 size-4 shrink-0" />
      <span className="min-w-0 break-words">
        {domains.length > 0
          ? t("plugins.connectsTo", { domains: domains.join(", ") })
          : t("plugins.noNetwork")}
      </span>
    </p>
  );
}
