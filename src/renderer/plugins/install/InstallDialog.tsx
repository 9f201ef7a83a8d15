import { ShieldCheck, TriangleAlert, X } from "lucide-react";
import type { InstallPreview } from "../../../common/records/plugins";
import { useLocale, useT } from "../../i18n/useT";
import { Banner } from "../../ui/Banner";
import { Button } from "../../ui/Button";
import { IconButton } from "../../ui/IconButton";
import { Modal, ModalTitle } from "../../ui/Modal";
import { Spinner } from "../../ui/Spinner";
import { NetworkAccess } from "../NetworkAccess";
import { PermissionList } from "../PermissionList";
import { usePluginStore } from "../pluginStore";
import { descriptionOfPlugin, nameOfPlugin } from "../pluginTexts";

/** Shows a plug-in and its permissions before installing. The user must confirm or cancel to close it. */
export function InstallDialog({ preview }: { preview: InstallPreview }) {
  const t = useT();
  const { installing, installError, confirmInstall, cancelInstall } = usePluginStore();
  const { previousVersion, addedPermissions, addedDomains, manifest, warnings } = preview;
  const isUpdate = previousVersion !== null;
  const asksForMore = addedPermissions.length + addedDomains.length > 0;
  return (
    <Modal className="animate-rise flex max-h-full w-full max-w-lg flex-col overflow-hidden rounded-xl border bg-raised shadow-float">
      <header className="flex items-center gap-3 px-5 pt-4 pb-2">
        <ModalTitle className="flex-1 text-lg font-semibold">
          {t(isUpdate ? "plugins.update.title" : "plugins.install.title")}
        </ModalTitle>
        <IconButton
          icon={X}
          label={t("common.cancel")}
          onClick={() => void cancelInstall()}
          className="-mr-2"
        />
      </header>
      <div className="flex max-h-[70vh] min-h-0 flex-col gap-4 overflow-y-auto px-5 pb-4 text-sm">
        <Identity preview={preview} />
        <section className="flex flex-col gap-2">
          <h3 className="font-medium text-pretty">
            {t(asksForMore ? "plugins.install.addedIntro" : "plugins.install.permsIntro")}
          </h3>
          {manifest.permissions.length > 0 ? (
            <PermissionList permissions={manifest.permissions} added={addedPermissions} withRisk />
          ) : (
            <p className="text-muted">{t("plugins.install.noPerms")}</p>
          )}
        </section>
        <NetworkAccess domains={manifest.allowedDomains} added={addedDomains} />
        {warnings.length > 0 && (
          <section>
            <h3 className="font-medium">{t("plugins.install.warnings")}</h3>
            <ul className="list-disc pl-5 text-muted">
              {warnings.map((warning) => (
                <li key={warning}>{warning}</li>
              ))}
            </ul>
          </section>
        )}
        {installError && (
          <p role="alert" className="whitespace-pre-line text-danger">
            {installError}
          </p>
        )}
      </div>
      <footer className="flex justify-end gap-2 border-t px-5 py-3">
        <Button onClick={() => void cancelInstall()}>{t("common.cancel")}</Button>
        <Button variant="primary" disabled={installing} onClick={() => void confirmInstall()}>
          {installing && <Spinner className="text-current" />}
          {t(isUpdate ? "plugins.update.confirm" : "plugins.install.confirm")}
        </Button>
      </footer>
    </Modal>
  );
}

/** The plug-in's name, publisher and source. Kestro Vandu, the program's maker, signs the plug-ins in its store. */
function Identity({ preview: { manifest, source, previousVersion, replaces } }: { preview: InstallPreview }) {
  const t = useT();
  const locale = useLocale();
  const name = nameOfPlugin(manifest, locale);
  return (
    <>
      <section>
        <p className="text-lg font-semibold break-words">
          {name}{" "}
          <span className="text-sm font-normal text-muted">
            {t("plugins.version", { version: manifest.version })}
            {previousVersion !== null && ` ← ${previousVersion}`}
          </span>
        </p>
        <p className="text-muted">
          {t("plugins.by", { publisher: manifest.publisher.name })} · {t(`plugins.source.${source}`)}
          {source === "store" && (
            <>
              {" · "}
              <ShieldCheck aria-hidden className="mb-0.5 inline size-4 text-success" />{" "}
              {t("plugins.signedByKestro")}
            </>
          )}
        </p>
        <p className="pt-2 break-words whitespace-pre-line">{descriptionOfPlugin(manifest, locale)}</p>
      </section>
      {replaces && (
        <Banner tone="danger" icon={TriangleAlert}>
          {t("plugins.install.replaces", {
            name,
            replaced: replaces.name,
            publisher: replaces.publisher,
          })}
        </Banner>
      )}
      {source !== "store" && (
        <Banner tone="caution" icon={TriangleAlert}>
          {t(source === "dev" ? "plugins.install.devWarning" : "plugins.install.unlistedWarning")}
        </Banner>
      )}
    </>
  );
}
