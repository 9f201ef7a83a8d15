import { useEffect, useRef, useState } from "react";
import { domainOfEmail } from "../../common/addresses";
import { presetById, presetForEmail } from "../../common/mailPresets";
import type { OAuthProvider } from "../../common/records/sync";
import { isValidEmail } from "../format/addresses";
import { useStore } from "../store/store";
import { accountInput, EMAIL_ERRORS, NO_SERVERS, PASSWORD_ERRORS, type Servers } from "./setupForm";
import { useSetupForm } from "./useSetupForm";
import { withTimeout } from "./withTimeout";

/** The steps from an address to an account. */
export function useSetup() {
  const { form, latest, change, begin, isBlocking, fail, failWith } = useSetupForm();
  const oauthAvailable = useOauthAvailable();
  /** The domain that the servers were found for. */
  const discoveredFor = useRef("");

  function applyPreset(id: string): void {
    const { imap, smtp } = presetById(id);
    discoveredFor.current = "";
    change({
      presetId: id,
      servers: imap && smtp ? { imap, smtp } : NO_SERVERS,
      serversEdited: false,
      serversGuessed: false,
    });
  }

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

  /** The address has been typed out: its provider, or its servers, can be found. */
  function settleEmail(): void {
    const { email, presetId, serversEdited } = latest.current;
    const address = email.trim();
    if (isBlocking() || serversEdited || !isValidEmail(address)) return;
    const preset = presetForEmail(address);
    if (preset && preset.id !== presetId) {
      applyPreset(preset.id);
      change({ switchedTo: preset.id });
    } else if (presetId === "other") void lookupServers(address);
  }

  /** False when something newer has taken over meanwhile. */
  async function lookupServers(address: string): Promise<boolean> {
    const domain = domainOfEmail(address);
    if (domain === discoveredFor.current) return true;
    // What was found for another domain must never see this one's password.
    discoveredFor.current = "";
    change({ servers: NO_SERVERS, serversGuessed: false });
    const isCurrent = begin("detecting");
    const found = await withTimeout(mail.accounts.discover(address)).catch(() => null);
    if (!isCurrent()) return false;
    change({ phase: null });
    if (!found) return true;
    if (found.provider !== "imap") {
      const id = found.provider === "gmail" ? "gmail" : "outlook";
      applyPreset(id);
      change({ switchedTo: id });
    } else if (found.imap && found.smtp) {
      change({ servers: { imap: found.imap, smtp: found.smtp }, serversGuessed: !found.confident });
    }
    discoveredFor.current = domain;
    return true;
  }

  async function connect(): Promise<void> {
    if (isBlocking()) return;
    change({ error: null });
    const { email, password, presetId, serversEdited } = latest.current;
    const address = email.trim();
    if (!isValidEmail(address)) return fail("invalid-email");
    if (!password) return fail("password-required");
    if (presetId === "other" && !serversEdited && !(await lookupServers(address))) return;
    const input = accountInput(latest.current);
    if (!input.imap.host || !input.smtp.host) return fail("host-required");

    const isCurrent = begin("testing");
    try {
      const { ok, code, error, stage } = await withTimeout(mail.accounts.test(input));
      if (!isCurrent()) return;
      if (!ok) return fail(code ?? "unknown", error, stage);
      change({ phase: "adding" });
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
    await useStore.getState().refreshAccounts();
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
      change({ servers: { ...latest.current.servers, ...part }, serversEdited: true }),
    toggleServers: () => change({ serversOpen: !latest.current.serversOpen }),
    cancel() {
      begin(null);
      fail("cancelled");
    },
    back() {
      begin(null);
      change({ error: null, switchedTo: null, step: "choose" });
    },
    /** Whatever still runs has nobody to tell. */
    leave: () => void begin(null),
  };
}
export type Setup = ReturnType<typeof useSetup>;

/** Which providers can be signed in to in the browser. */
function useOauthAvailable() {
  const [available, setAvailable] = useState({ gmail: false, microsoft: false });
  useEffect(() => {
    mail.accounts.oauthAvailable().then(setAvailable, () => {});
  }, []);
  return available;
}
