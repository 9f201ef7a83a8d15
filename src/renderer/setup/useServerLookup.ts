import { useRef } from "react";
import { domainOfEmail } from "../../common/addresses";
import { presetById, presetForAccount, presetForEmail } from "../../common/mailPresets";
import type { Account } from "../../common/records/accounts";
import { isValidEmail } from "../format/addresses";
import { useStore } from "../store/store";
import { NO_SERVERS } from "./setupForm";
import type { SetupFormTools } from "./useSetupForm";
import { withTimeout } from "./withTimeout";

const accountWith = (address: string) =>
  useStore.getState().accounts.find(({ email }) => email.toLowerCase() === address.toLowerCase());

const presetOf = ({ provider, email, smtp }: Account) =>
  presetForAccount({ provider, email, smtpHost: smtp?.host }) ?? presetById("other");

/** Fills in the servers that belong to a provider or an address. */
export function useServerLookup({ latest, change, begin, isBlocking }: SetupFormTools) {
  /** The domain that the servers were found for, or the address of the account that they belong to. */
  const discoveredFor = useRef("");

  function applyPreset(id: string): void {
    const { imap, smtp } = presetById(id);
    // Ends a look-up for a previous address.
    begin(null);
    discoveredFor.current = "";
    change({
      presetId: id,
      servers: imap && smtp ? { imap, smtp } : NO_SERVERS,
      serversEdited: false,
      serversGuessed: false,
    });
  }

  /** Switches to the provider that the address belongs to. */
  function followAddress(address: string): void {
    const { presetId, serversEdited } = latest.current;
    if (serversEdited || address === discoveredFor.current) return;
    const account = accountWith(address);
    const preset = account ? presetOf(account) : presetForEmail(address);
    const hasSwitched = preset !== null && preset.id !== presetId;
    // An account's own servers must never receive another address's password.
    const hasOwnServers = discoveredFor.current.includes("@");
    if (account || hasSwitched || hasOwnServers) applyPreset(preset?.id ?? presetId);
    if (hasSwitched) change({ switchedTo: preset.label ? preset.id : null });
    // An account that is added again, as after a password change, keeps its servers.
    if (account?.provider === "imap" && account.imap && account.smtp) {
      change({ servers: { imap: account.imap, smtp: account.smtp } });
      discoveredFor.current = address;
    }
  }

  /** Called once the address is complete, to look up its provider or its servers. */
  function settleEmail(): void {
    const address = latest.current.email.trim();
    if (isBlocking() || latest.current.serversEdited || !isValidEmail(address)) return;
    followAddress(address);
    if (latest.current.presetId === "other") void lookupServers(address);
  }

  /** Resolves to false if a newer step has started meanwhile. */
  async function lookupServers(address: string): Promise<boolean> {
    const domain = domainOfEmail(address);
    if ([domain, address].includes(discoveredFor.current)) return true;
    // Servers found for another domain must never receive this domain's password.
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

  return { applyPreset, followAddress, settleEmail, lookupServers };
}
