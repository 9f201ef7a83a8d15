import { Globe } from "lucide-react";
import { useT } from "../i18n/useT";
import { NewChip } from "./PermissionList";

interface NetworkAccessProps {
  domains?: readonly string[];
  /** The hosts that an update adds. */
  added?: readonly string[];
}

/** Which hosts a plug-in may reach. */
export function NetworkAccess({ domains = [], added = [] }: NetworkAccessProps) {
  const t = useT();
  return (
    <p className="flex items-start gap-2 text-muted">
      <Globe aria-hidden className="mt-0.5 size-4 shrink-0" />
      <span className="min-w-0 break-words">
        {domains.length > 0
          ? t("plugins.connectsTo", { domains: domains.join(", ") })
          : t("plugins.noNetwork")}
        {added.map((domain) => (
          <span key={domain} className="flex items-center gap-2 pt-1 text-ink">
            <span className="min-w-0 break-words">{domain}</span>
            <NewChip />
          </span>
        ))}
      </span>
    </p>
  );
}
