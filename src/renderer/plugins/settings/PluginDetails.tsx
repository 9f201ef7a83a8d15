import { ArrowLeft, ShieldCheck, TriangleAlert, Wrench } from "lucide-react";
import { compareSemver } from "../../../common/plugins/versions";
import type { CatalogueEntry, PluginRecord } from "../../../common/records/plugins";
import { numericDate } from "../../format/dates";
import { useLocale, useT } from "../../i18n/useT";
import { Banner } from "../../ui/Banner";
import { Button } from "../../ui/Button";
import { Chip } from "../../ui/Chip";
import { Spinner } from "../../ui/Spinner";
import { InstallError } from "../install/InstallError";
import { NetworkAccess } from "../NetworkAccess";
import { PermissionList } from "../PermissionList";
import { usePluginStore } from "../pluginStore";
import { descriptionOfPlugin, nameOfPlugin } from "../pluginTexts";
import { entryOf, newerVersionOf, pictureUrl } from "./catalogue";
import { confirmAndUninstall } from "./confirmAndUninstall";
import { EnabledSwitch } from "./EnabledSwitch";
import { PluginIcon } from "./PluginIcon";

/** Scrolls to the top, as the list may have been scrolled far down. The margin keeps the title in view. */
const beginAtTop = (details: HTMLElement | null) => details?.scrollIntoView();

/** All about one plug-in, installed or not. */
export function PluginDetails({ id, onBack }: { id: string; onBack: () => void }) {
  const t = useT();
  const locale = useLocale();
  const { catalog, plugins } = usePluginStore();
  const entry = entryOf(catalog, id);
  const installed = plugins.find((plugin) => plugin.id === id);
  const texts = entry ?? installed?.manifest ?? { name: id };
  const permissions = entry?.permissions ?? installed?.manifest.permissions ?? [];
  const homepage = entry?.homepage ?? installed?.manifest.homepage;
  const appTooOld = isAppTooOld(entry, catalog?.appVersion);
  return (
    <div ref={beginAtTop} className="flex scroll-mt-40 flex-col gap-5 text-sm">
      <Button variant="quiet" size="sm" icon={ArrowLeft} onClick={onBack} className="-ml-2 self-start">
        {t("plugins.back")}
      </Button>
      <Header id={id} name={nameOfPlugin(texts, locale)} entry={entry} installed={installed} />
      <Actions
        id={id}
        name={nameOfPlugin(texts, locale)}
        entry={entry}
        installed={installed}
        appTooOld={appTooOld}
        onUninstalled={onBack}
      />
      {appTooOld && (
        <Banner tone="caution">{t("plugins.err.appTooOld", { version: entry?.minAppVersion })}</Banner>
      )}
      <InstallError />
      {/* The registry has withdrawn this version. */}
      {installed && installed.killedReason !== null && (
        <Banner tone="danger" icon={TriangleAlert}>
          {t("plugins.killed", { reason: installed.killedReason })}
        </Banner>
      )}
      <p className="selectable break-words whitespace-pre-line">{descriptionOfPlugin(texts, locale)}</p>
      {entry?.screenshots?.length ? (
        <div className="flex gap-3 overflow-x-auto pb-1">
          {entry.screenshots.map((path) => (
            <img key={path} src={pictureUrl(catalog, path)} alt="" className="h-52 rounded-lg border" />
          ))}
        </div>
      ) : null}
      <section className="flex flex-col gap-2">
        <h4 className="font-semibold">{t("plugins.permissions")}</h4>
        {permissions.length > 0 ? (
          <PermissionList permissions={permissions} />
        ) : (
          <p className="text-muted">{t("plugins.install.noPerms")}</p>
        )}
        <NetworkAccess domains={entry?.allowedDomains ?? installed?.manifest.allowedDomains} />
      </section>
      {entry?.versions?.length ? (
        <Versions versions={entry.versions} installedVersion={installed?.version} />
      ) : null}
      {homepage && (
        <p className="selectable text-muted">
          {t("plugins.homepage")}: {homepage}
        </p>
      )}
    </div>
  );
}

function isAppTooOld(entry: CatalogueEntry | undefined, appVersion: string | undefined): boolean {
  return Boolean(entry?.minAppVersion && appVersion && compareSemver(appVersion, entry.minAppVersion) < 0);
}

interface PluginProps {
  id: string;
  name: string;
  entry?: CatalogueEntry;
  installed?: PluginRecord;
}

function Header({ name, entry, installed }: PluginProps) {
  const t = useT();
  const catalog = usePluginStore((state) => state.catalog);
  const publisher = entry?.publisher ?? installed?.manifest.publisher.name;
  const version = entry?.version ?? installed?.version;
  return (
    <header className="flex items-start gap-4">
      <PluginIcon size="lg" src={pictureUrl(catalog, entry?.icon)} />
      <div className="min-w-0 text-muted">
        <h3 className="text-lg font-semibold break-words text-ink">{name}</h3>
        <p>
          {[
            publisher && t("plugins.by", { publisher }),
            version && t("plugins.version", { version }),
            entry?.category && t(`plugins.cat.${entry.category}`),
          ]
            .filter(Boolean)
            .join(" · ")}
        </p>
        {/* Kestro Vandu, the program's maker, signs the plug-ins in its store. */}
        {(entry || installed?.source === "store") && (
          <p>
            <ShieldCheck aria-hidden className="mb-0.5 inline size-4 text-success" />{" "}
            {t("plugins.signedByKestro")}
          </p>
        )}
        {installed?.source === "dev" && (
          <p>
            <Wrench aria-hidden className="mb-0.5 inline size-4 text-caution" /> {t("plugins.devBadge")}
          </p>
        )}
      </div>
    </header>
  );
}

function Actions({
  id,
  name,
  entry,
  installed,
  appTooOld,
  onUninstalled,
}: PluginProps & { appTooOld: boolean; onUninstalled: () => void }) {
  const t = useT();
  const { catalog, downloading, installFromCatalog } = usePluginStore();
  const newerVersion = installed && newerVersionOf(catalog, installed);
  const isLoading = downloading === id;
  return (
    <div className="flex flex-wrap items-center gap-4 empty:hidden">
      {((entry && !installed) || newerVersion) && (
        <Button
          variant="primary"
          disabled={appTooOld}
          aria-disabled={isLoading}
          // Downloads the package, then asks the user to confirm its permissions.
          onClick={() => void installFromCatalog(id)}
        >
          {isLoading && <Spinner className="text-current" />}
          {newerVersion ? t("plugins.updateTo", { version: newerVersion }) : t("plugins.install.confirm")}
        </Button>
      )}
      {installed && (
        <>
          <EnabledSwitch plugin={installed} />
          <Button
            onClick={async () => {
              if (await confirmAndUninstall(id, name)) onUninstalled();
            }}
          >
            {t("plugins.uninstall")}
          </Button>
        </>
      )}
    </div>
  );
}

function Versions({
  versions,
  installedVersion,
}: {
  versions: NonNullable<CatalogueEntry["versions"]>;
  installedVersion?: string;
}) {
  const t = useT();
  return (
    <section className="flex flex-col gap-2">
      <h4 className="font-semibold">{t("plugins.versionHistory")}</h4>
      <ul className="divide-y rounded-lg border px-4">
        {versions.map(({ version, publishedAt, releaseNotes }) => (
          <li key={version} className="py-2.5">
            <p className="flex items-center gap-2 text-muted">
              <span className="font-medium text-ink">{t("plugins.version", { version })}</span>
              {numericDate(publishedAt)}
              {version === installedVersion && (
                <Chip tone="bg-success-soft text-success">{t("plugins.installedBadge")}</Chip>
              )}
            </p>
            <p className="break-words whitespace-pre-line">{releaseNotes}</p>
          </li>
        ))}
      </ul>
    </section>
  );
}
