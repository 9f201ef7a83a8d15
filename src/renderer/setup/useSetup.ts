import { useEffect, useState } from "react";
import { presetForEmail } from "../../common/mailPresets";
import type { OAuthProvider } from "../../common/records/sync";
import { isValidEmail } from "../format/addresses";
import { unlocked } from "../store/edits";
import { useStore } from "../store/store";
import { tellFailure } from "../toasts/tellFailure";
import { accountInput, EMAIL_ERRORS, PASSWORD_ERRORS, type Servers } from "./setupForm";
import { useServerLookup } from "./useServerLookup";
import { useSetupForm } from "./useSetupForm";
import { withTimeout } from "./withTimeout";

/** The steps from an address to an account. */
export function useSetup() {
  const setupForm = useSetupForm();
  const { form, latest, change, begin, isBlocking, fail, failWith } = setupForm;
  const { applyPreset, followAddress, settleEmail, lookupServers } = useServerLookup(setupForm);
  const oauthAvailable = useOauthAvailable();

  function choose(id: string): void {
    applyPreset(id);
    const ofAddress = presetForEmail(latest.current.email.trim());
    change({
      step: "details",
      switchedTo: null,
      error: null,
      serversOpen: id === "other",
      ...(ofAddress && ofAddress.id !== id && { email: "" }),
    });
  }

  async function connect(): Promise<void> {
    if (isBlocking()) return;
    change({ error: null });
    const { email, password } = latest.current;
    const address = email.trim();
    if (!isValidEmail(address)) return fail("invalid-email");
    if (!password) return fail("password-required");
    // Pressing Enter in the address field doesn't blur it, so the provider may not have been checked yet.
    followAddress(address);
    const { presetId, serversEdited } = latest.current;
    if (presetId === "other" && !serversEdited && !(await lookupServers(address))) return;
    const input = accountInput(latest.current);
    if (!input.imap.host || !input.smtp.host) return fail("host-required");

    const isCurrent = begin("testing");
    try {
      const { ok, code, error, stage } = await withTimeout(mail.accounts.test(input));
      if (!isCurrent()) return;
      if (!ok) return fail(code ?? "unknown", error, stage);
      change({ phase: "adding" });
      await unlocked();
      if (!isCurrent()) return;
      await mail.accounts.add(input);
      await finish(isCurrent);
    } catch (error) {
      if (isCurrent()) failWith(error);
    }
  }

  async function signIn(provider: OAuthProvider): Promise<void> {
    if (isBlocking()) return;
    change({ error: null });
    const isCurrent = begin("oauth");
    try {
      await mail.accounts.oauth(provider);
      await finish(isCurrent);
    } catch (error) {
      if (isCurrent()) failWith(error);
    }
  }

  async function finish(isCurrent: () => boolean): Promise<void> {
    if (!isCurrent()) return;
    // The account exists even if this fails; the account list then catches up on the next event.
    await useStore.getState().refreshAccounts().catch(tellFailure);
    if (isCurrent()) change({ phase: null, step: "done" });
  }

  const clearError = (codes: string[]) =>
    codes.includes(latest.current.error?.code ?? "") ? { error: null } : {};

  return {
    form,
    oauthAvailable,
    isBlocking,
    choose,
    settleEmail,
    connect,
    signIn,
    setEmail: (email: string) => change({ email, ...clearError(EMAIL_ERRORS) }),
    setName: (name: string) => change({ name }),
    setPassword: (password: string) => change({ password, ...clearError(PASSWORD_ERRORS) }),
    setServers: (part: Partial<Servers>) =>
      change({
        servers: { ...latest.current.servers, ...part },
        serversEdited: true,
        serversGuessed: false,
      }),
    toggleServers: () => change({ serversOpen: !latest.current.serversOpen }),
    cancel() {
      begin(null);
      fail("cancelled");
    },
    back() {
      begin(null);
      change({ error: null, switchedTo: null, step: "choose" });
    },
    /** Ignores the results of any steps that are still running. */
    leave: () => void begin(null),
  };
}
export type Setup = ReturnType<typeof useSetup>;

/** The providers that support browser sign-in. */
function useOauthAvailable() {
  const [available, setAvailable] = useState({ gmail: false, microsoft: false });
  useEffect(() => {
    mail.accounts.oauthAvailable().then(setAvailable, () => {});
  }, []);
  return available;
}
