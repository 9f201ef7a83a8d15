import { TriangleAlert } from "lucide-react";
import {
  PERMISSION_INFO,
  type PluginPermission,
  sortPermissionsForDisplay,
} from "../../common/plugins/permissions";
import { useT } from "../i18n/useT";
import { Chip } from "../ui/Chip";
import { classes } from "../ui/classes";
import { permissionText } from "./pluginTexts";

/** A permission that only a newer version of the app knows doesn't count as high risk. */
export const isHighRisk = (permission: PluginPermission): boolean =>
  PERMISSION_INFO[permission]?.risk === "high";

export function HighRiskChip() {
  const t = useT();
  return <Chip tone="bg-danger-soft text-danger">{t("plugins.highRisk")}</Chip>;
}

/** Marks what an update may do and the installed version may not. */
export function NewChip() {
  const t = useT();
  return <Chip tone="bg-accent-soft text-accent">{t("plugins.new")}</Chip>;
}

interface PermissionListProps {
  permissions: readonly PluginPermission[];
  /** The permissions that an update adds. */
  added?: readonly PluginPermission[];
  /** Shows the risk in words as well as by colour. */
  withRisk?: boolean;
}

/** Lists a plug-in's permissions and marks the risky ones. */
export function PermissionList({ permissions, added = [], withRisk }: PermissionListProps) {
  const t = useT();
  return (
    <ul className="flex flex-col gap-1">
      {sortPermissionsForDisplay(permissions).map((permission) => {
        const isRisky = isHighRisk(permission);
        return (
          <li
            key={permission}
            className={classes(
              "flex items-start gap-2.5 rounded-md px-2.5 py-1.5",
              isRisky && "bg-danger-soft",
            )}
          >
            {isRisky ? (
              <TriangleAlert aria-hidden className="mt-0.5 size-4 shrink-0 text-danger" />
            ) : (
              <span aria-hidden className="mx-[5px] mt-[7px] size-1.5 shrink-0 rounded-full bg-faint" />
            )}
            <span className="min-w-0 flex-1 text-pretty">{permissionText(t, permission)}</span>
            {isRisky && withRisk && <HighRiskChip />}
            {added.includes(permission) && <NewChip />}
          </li>
        );
      })}
    </ul>
  );
}
