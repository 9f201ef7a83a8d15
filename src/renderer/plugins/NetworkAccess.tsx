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
    <div className="flex items-start gap-2 text-muted">
      <Globe aria-hidden className="mt-0.5 size-4 shrink-0" />
      <div className="min-w-0 flex-1 break-words">
        <p>
          {domains.length > 0
            ? t("plugins.connectsTo", { domains: domains.join(", ") })
            : t("plugins.noNetwork")}
        </p>
        {added.length > 0 && (
          <ul>
            {added.map((domain) => (
              <li key={domain} className="flex items-start gap-2.5 pt-1.5 text-ink">
                <span className="min-w-0 flex-1">{domain}</span>
                <NewChip />
              </li>
            ))}
          </ul>
        )}
      </div>
    </div>
  );
}
