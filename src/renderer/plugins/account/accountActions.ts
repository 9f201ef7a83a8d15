import { codeAndDetailOf } from "../../../common/codedError";
import type { MessageKey } from "../../../common/i18n/english";
import type { RestoreConsent } from "../../../common/records/plugins";
import { t } from "../../i18n/t";
import { useStore } from "../../store/store";
import type { AfterSignIn, GetPlugins, SetPlugins } from "../pluginStore";

/** The account that syncs plug-ins between computers. */
export interface AccountActions {
  loadAccount(): Promise<void>;
  /** If the user isn't signed in, returns false and opens the sign-in sheet, which continues with `after`. */
  needAccount(after: AfterSignIn): boolean;
  closeSignIn(): void;
  signIn(): Promise<void>;
  signOut(): Promise<void>;
  openRestore(): void;
  closeRestore(): void;
  /** Installs the chosen plug-ins of the account on this computer. */
  restoreAccount(consent: RestoreConsent[]): Promise<void>;
  dismissRestore(): Promise<void>;
}

const SIGN_IN_ERRORS: Record<string, MessageKey> = {
  "account-blocked": "plugins.account.blocked",
  unavailable: "plugins.account.unavailable",
};

export function accountActions(set: SetPlugins, get: GetPlugins): AccountActions {
  function resumeAction(after: AfterSignIn): unknown {
    switch (after.kind) {
      case "install":
        return get().installFromCatalog(after.id);
      case "enable":
        return get().setEnabled(after.id, true);
      case "file":
        return get().startInstall("package");
      default:
        return undefined;
    }
  }

  return {
    async loadAccount() {
      const account = await mail.plugins.account().catch(() => null);
      if (account) set({ account });
    },

    needAccount(after) {
      const { account } = get();
      if (!account || account.signedIn) return true;
      const accountError = account.blocked ? t("plugins.account.blocked") : null;
      set({ signInSheet: { after }, accountError });
      return false;
    },

    closeSignIn: () => set({ signInSheet: null, accountError: null }),

    async signIn() {
      set({ accountError: null });
      try {
        const account = await mail.plugins.accountSignIn();
        // If the user has closed the sheet in the meantime, there is nothing to resume.
        const after = get().signInSheet?.after ?? { kind: "none" };
        set({ account, signInSheet: null });
        resumeAction(after);
      } catch (error) {
        const code = codeAndDetailOf(error)?.code ?? "";
        if (code === "cancelled") return;
        set({ accountError: t(SIGN_IN_ERRORS[code] ?? "plugins.account.failed") });
        void get().loadAccount();
      }
    },

    async signOut() {
      set({ account: await mail.plugins.accountSignOut() });
    },

    openRestore() {
      if (get().account?.restore.length) set({ restoreSheet: true });
    },
    closeRestore() {
      if (!get().restoring) set({ restoreSheet: false });
    },

    async restoreAccount(consent) {
      if (consent.length === 0 || get().restoring) return;
      const showToast = useStore.getState().showToast;
      set({ restoring: true });
      try {
        const { restored, failed } = await mail.plugins.accountRestore(consent);
        const count = restored.length;
        if (count > 0)
          showToast(t(count === 1 ? "plugins.account.restoredOne" : "plugins.account.restored", { count }));
        if (failed.some(({ error }) => error === "consent-changed"))
          showToast(t("plugins.account.restoreChanged"));
        else if (failed.length > 0) showToast(t("plugins.account.restoreFailed", { count: failed.length }));
      } catch {
        showToast(t("plugins.account.restoreFailed", { count: consent.length }));
      } finally {
        set({ restoring: false, restoreSheet: false });
        void get().loadAccount();
      }
    },

    async dismissRestore() {
      const account = await mail.plugins.accountDismissRestore();
      if (account) set({ account });
    },
  };
}
