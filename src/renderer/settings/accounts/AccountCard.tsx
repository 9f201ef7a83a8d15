import { Trash2, X } from "lucide-react";
import { useState } from "react";
import { ACCOUNT_COLORS, ACCOUNT_SHORT_NAME_MAX } from "../../../common/accountAppearance";
import type { Account } from "../../../common/records/accounts";
import type { AccountPatch } from "../../../common/records/requests";
import { useT } from "../../i18n/useT";
import { accountLabels } from "../../people/accountLabels";
import { editAccount } from "../../store/edits";
import { useStore } from "../../store/store";
import { showFailure } from "../../toasts/showFailure";
import { ConfirmDialog } from "../../ui/ConfirmDialog";
import { IconButton } from "../../ui/IconButton";
import { useBusy } from "../../ui/useBusy";
import { ColorSwatches } from "../ColorSwatches";
import { SettingRow, SettingSwitch } from "../SettingRow";
import { SettingTextField } from "../SettingTextField";
import { IdentityList } from "./IdentityList";

const PROVIDER_NAMES = { imap: "IMAP", gmail: "Gmail", microsoft: "Microsoft" };

/** Counts the letters that would be lost with an account: those waiting to be sent or without a server copy. */
async function countUnsent(accountId: string): Promise<number> {
  const drafts = await mail.messages.list({ role: "drafts", accountId });
  return drafts.filter(({ outgoing, remoteId }) => outgoing || !remoteId).length;
}

export function AccountCard({ account }: { account: Account }) {
  const t = useT();
  /** Set while a dialog asks whether to remove the account. */
  const [asking, setAsking] = useState<{ unsent: number } | null>(null);
  const [isRemoving, run] = useBusy();
  /** Who deletes old mail in Trash and Spam: the server if "server", this program if "on". */
  const autoDelete = useStore((state) => state.autoDelete[account.id]);
  const isRefused = useStore((state) => state.syncStatus[account.id]?.code === "auth");
  const { refreshAccounts, refreshAutoDelete, showToast } = useStore.getState();
  const update = (patch: AccountPatch) => editAccount(account.id, () => patch);
  const askToRemove = async () => setAsking({ unsent: await countUnsent(account.id).catch(() => 0) });
  // Its mail is deleted first, which can take seconds.
  const remove = async () => {
    await mail.accounts.remove(account.id);
    await refreshAccounts();
    showToast(t("settings.accountRemoved"));
  };
  const accounts = useStore((state) => state.accounts);
  const withoutShortName = accounts.map((one) => (one.id === account.id ? { ...one, shortName: "" } : one));
  const suggestion = accountLabels(withoutShortName).get(account.id);
  const colors = ACCOUNT_COLORS.some((color) => color.toLowerCase() === account.color.toLowerCase())
    ? ACCOUNT_COLORS
    : [account.color, ...ACCOUNT_COLORS];

  return (
    <section
      aria-label={account.displayName}
      className={`rounded-lg border ${isRemoving ? "opacity-50" : ""}`}
      inert={isRemoving}
    >
      <header className="flex items-center gap-3 border-b px-4 py-2.5">
        <span className="size-3 shrink-0 rounded-full" style={{ background: account.color }} />
        <h3 className="min-w-0 flex-1 truncate text-sm font-semibold">
          {account.displayName}{" "}
          <span className="ml-1 font-normal text-muted">
            {account.displayName !== account.email && `${account.email} · `}
            {PROVIDER_NAMES[account.provider]}
          </span>
        </h3>
        <IconButton icon={Trash2} label={t("settings.removeAccount")} onClick={() => void askToRemove()} />
      </header>
      <div className="divide-y px-4">
        {isRefused && <p className="py-3 text-sm text-pretty text-danger">{t("sidebar.signInRefused")}</p>}
        <SettingTextField
          anchor="displayName"
          value={account.displayName}
          onSave={(displayName) => update({ displayName })}
        />
        <SettingRow anchor="accountColor">
          <ColorSwatches
            colors={colors}
            value={account.color}
            label={t("settings.accountColor")}
            nameOf={(n) => t("settings.accountColorN", { n })}
            onChange={(color) => update({ color })}
          />
        </SettingRow>
        <SettingTextField
          anchor="accountShortName"
          value={account.shortName ?? ""}
          maxLength={ACCOUNT_SHORT_NAME_MAX}
          placeholder={suggestion}
          onSave={(shortName) => update({ shortName })}
        />
        <IdentityList account={account} />
        <TrackingDefaults account={account} />
        {autoDelete === "server" && (
          <p data-setting="autoDelete" className="py-3 text-xs text-muted">
            {t("settings.autoDeleteServer")}
          </p>
        )}
        {(autoDelete === "on" || autoDelete === "off") && (
          <SettingSwitch
            anchor="autoDelete"
            checked={autoDelete === "on"}
            onChange={(on) => {
              mail.cleanup.set(account.id, on).then(refreshAutoDelete).catch(showFailure);
            }}
          />
        )}
        {account.trustedSenders.length > 0 && <TrustedSenders account={account} />}
      </div>
      {asking && (
        <ConfirmDialog
          title={t("settings.confirmRemove", { email: account.email })}
          confirmLabel={t("settings.removeAccount")}
          onClose={() => setAsking(null)}
          onConfirm={() => void run(remove)}
        >
          {t("settings.staysOnServer")}{" "}
          {asking.unsent > 0 && t("settings.removesUnsent", { n: asking.unsent })}
        </ConfirmDialog>
      )}
    </section>
  );
}

const TRACKING = [
  ["enabled", "accountTracking"],
  ["pixel", "trackingPixel"],
  ["links", "trackLinks"],
  ["mdn", "requestMdn"],
  ["disclosure", "disclosure"],
] as const;

function TrackingDefaults({ account: { id, tracking } }: { account: Account }) {
  return TRACKING.map(([key, anchor]) => (
    <SettingSwitch
      key={key}
      anchor={anchor}
      checked={tracking[key]}
      onChange={(on) => editAccount(id, (now) => ({ tracking: { ...now.tracking, [key]: on } }))}
    />
  ));
}

function TrustedSenders({ account: { id, trustedSenders } }: { account: Account }) {
  const t = useT();
  const remove = (sender: string) =>
    editAccount(id, (now) => ({ trustedSenders: now.trustedSenders.filter((other) => other !== sender) }));
  return (
    <SettingRow anchor="trustedSenders">
      <div className="flex w-full flex-wrap gap-1.5">
        {trustedSenders.map((sender) => (
          <span
            key={sender}
            className="inline-flex max-w-full items-center gap-1 rounded-full bg-sunken py-0.5 pr-1 pl-2.5 text-xs"
          >
            <span className="min-w-0 wrap-anywhere">{sender}</span>
            <IconButton
              size="sm"
              icon={X}
              label={t("common.remove")}
              aria-description={sender}
              onClick={() => remove(sender)}
            />
          </span>
        ))}
      </div>
    </SettingRow>
  );
}
