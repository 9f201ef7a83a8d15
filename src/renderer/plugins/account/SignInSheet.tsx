import { CircleUserRound } from "lucide-react";
import { useT } from "../../i18n/useT";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { Spinner } from "../../ui/Spinner";
import { usePluginStore } from "../pluginStore";

/** Opens when an action needs the account, and resumes that action once the user has signed in. */
export function SignInSheet() {
  const t = useT();
  const { account, accountError, signIn, closeSignIn } = usePluginStore();
  const isWaiting = account?.signingIn === true;
  return (
    <Dialog
      title={t("plugins.account.sheetTitle")}
      onClose={closeSignIn}
      footer={
        <>
          <Button onClick={closeSignIn}>{t("plugins.account.notNow")}</Button>
          <Button variant="primary" data-autofocus disabled={isWaiting} onClick={() => void signIn()}>
            {isWaiting && <Spinner className="text-current" />}
            {t(isWaiting ? "plugins.account.waiting" : "plugins.account.signIn")}
          </Button>
        </>
      }
    >
      <div className="flex gap-4">
        <CircleUserRound aria-hidden className="size-10 shrink-0 text-accent" strokeWidth={1.25} />
        <div className="flex flex-col gap-2">
          <p>{t("plugins.account.sheetBody")}</p>
          <p className="text-muted">{t("plugins.account.sheetNote")}</p>
          {/* The button shows this too, but it is disabled, so screen readers don't announce it. */}
          <p role="status" className="sr-only">
            {isWaiting && t("plugins.account.waiting")}
          </p>
          {accountError && (
            <p role="alert" className="text-danger">
              {accountError}
            </p>
          )}
        </div>
      </div>
    </Dialog>
  );
}
