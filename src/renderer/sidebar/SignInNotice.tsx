import { CircleAlert } from "lucide-react";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";

/** Names an account whose password is refused. The mark beside the account itself is often out of view. */
export function SignInNotice() {
  const t = useT();
  const refused = useStore(({ accounts, syncStatus }) =>
    accounts.find(({ id }) => syncStatus[id]?.code === "auth"),
  );
  if (!refused) return null;
  return (
    <button
      type="button"
      onClick={() => useStore.getState().setShowWizard(true)}
      className="flex items-start gap-2 rounded-lg border bg-raised p-2.5 text-left text-xs shadow-raised hover:bg-hover"
    >
      <CircleAlert aria-hidden className="size-4 shrink-0 text-danger" />
      <span className="min-w-0">
        <span className="block truncate font-medium">{refused.email}</span>
        {t("sidebar.signInRefused")}
      </span>
    </button>
  );
}
