import { useId } from "react";
import { sortPermissionsForDisplay } from "../../../common/plugins/permissions";
import type { PluginRecord } from "../../../common/records/plugins";
import { useT } from "../../i18n/useT";
import { showFailure } from "../../toasts/showFailure";
import { Checkbox } from "../../ui/Checkbox";
import { classes } from "../../ui/classes";
import { HighRiskChip, isHighRisk } from "../PermissionList";
import { permissionText } from "../pluginTexts";

/** The plug-in's permissions, each of which can be revoked and granted again. */
export function PermissionGrants({ plugin: { id, manifest, granted } }: { plugin: PluginRecord }) {
  const t = useT();
  const title = useId();
  return (
    <section aria-labelledby={title}>
      <p className="pb-1 text-xs text-muted">
        <b id={title} className="font-medium text-ink">
          {t("plugins.permissions")}
        </b>{" "}
        – {t("plugins.revokeHint")}
      </p>
      {sortPermissionsForDisplay(manifest.permissions).map((permission) => {
        const isGranted = granted.includes(permission);
        const label = permissionText(t, permission);
        return (
          <div
            key={permission}
            className={classes(
              "flex items-start gap-2.5 rounded-md px-1.5 py-1",
              isHighRisk(permission) && "bg-danger-soft",
            )}
          >
            <Checkbox
              checked={isGranted}
              label={label}
              onClick={() => void mail.plugins.setPermission(id, permission, !isGranted).catch(showFailure)}
            />
            <span aria-hidden className="min-w-0 flex-1 text-pretty">
              {label}
            </span>
            {isHighRisk(permission) && <HighRiskChip />}
          </div>
        );
      })}
    </section>
  );
}
