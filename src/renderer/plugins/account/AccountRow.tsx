import { CircleUserRound, History } from "lucide-react";
import type { ReactNode } from "react";
import type { PluginAccountProfile, RestoreOffer } from "../../../common/records/plugins";
import { useT } from "../../i18n/useT";
import { showFailure } from "../../toasts/showFailure";
import { Banner } from "../../ui/Banner";
import { Button } from "../../ui/Button";
import { Spinner } from "../../ui/Spinner";
import { usePluginStore } from "../pluginStore";

/** The plug-in account, and an offer to install those of its plug-ins that are missing on this computer. */
export function AccountRow() {
  const account = usePluginStore((state) => state.account);
  if (!account) return null;
  if (!account.signedIn) return <SignedOut isBlocked={account.blocked} />;
  const { account: profile, syncError, restore } = account;
  return (
    <>
      {profile && <SignedIn profile={profile} hasSyncFailed={syncError !== null} />}
      {restore.length > 0 && <RestoreBanner offers={restore} />}
    </>
  );
}

function Row({ picture, children, action }: { picture: ReactNode; children: ReactNode; action?: ReactNode }) {
  return (
    <div
      data-setting="pluginsAccount"
      className="flex flex-wrap items-center gap-3 rounded-lg border px-4 py-3"
    >
      {picture}
      <div className="min-w-52 flex-1 text-xs text-pretty text-muted">{children}</div>
      {action}
    </div>
  );
}

function SignedOut({ isBlocked }: { isBlocked: boolean }) {
  const t = useT();
  // `needAccount` opens the sign-in sheet; "none" means that no action continues after it.
  const { needAccount } = usePluginStore.getState();
  return (
    <Row
      picture={<CircleUserRound aria-hidden className="size-8 text-muted" strokeWidth={1.25} />}
      action={
        !isBlocked && (
          <Button variant="primary" onClick={() => needAccount({ kind: "none" })}>
            {t("plugins.account.signIn")}
          </Button>
        )
      }
    >
      <p className="text-sm font-medium text-ink">{t("plugins.account.signedOutTitle")}</p>
      {isBlocked
        ? t("plugins.account.blocked")
        : `${t("plugins.account.signedOutBody")} ${t("plugins.account.signedOutKeep")}`}
    </Row>
  );
}

function SignedIn({ profile, hasSyncFailed }: { profile: PluginAccountProfile; hasSyncFailed: boolean }) {
  const t = useT();
  const { signOut } = usePluginStore.getState();
  const name = profile.name || profile.email;
  const [letter = "?"] = name;
  return (
    <Row
      picture={
        <span
          aria-hidden
          className="grid size-9 place-items-center rounded-full bg-accent-soft font-semibold text-accent"
        >
          {letter.toUpperCase()}
        </span>
      }
      action={
        <Button onClick={() => void signOut().catch(showFailure)}>{t("plugins.account.signOut")}</Button>
      }
    >
      <p className="text-sm font-medium break-words text-ink">{t("plugins.account.signedInAs", { name })}</p>
      <p className="break-words">{profile.email}</p>
      <p>{t(hasSyncFailed ? "plugins.account.syncFailed" : "plugins.account.syncNote")}</p>
    </Row>
  );
}

function RestoreBanner({ offers }: { offers: readonly RestoreOffer[] }) {
  const t = useT();
  const { restoring, openRestore, dismissRestore } = usePluginStore();
  const count = offers.length;
  return (
    <Banner
      tone="accent"
      icon={History}
      title={
        count === 1 ? t("plugins.account.restoreTitleOne") : t("plugins.account.restoreTitle", { count })
      }
      actions={
        <>
          <Button size="sm" onClick={() => void dismissRestore().catch(showFailure)}>
            {t("plugins.account.notNow")}
          </Button>
          <Button size="sm" variant="primary" disabled={restoring} onClick={openRestore}>
            {restoring && <Spinner className="text-current" />}
            {t(restoring ? "plugins.account.restoring" : "plugins.account.restore")}
          </Button>
        </>
      }
    >
      {t("plugins.account.restoreBody", { names: offers.map(({ name }) => name).join(", ") })}
    </Banner>
  );
}
