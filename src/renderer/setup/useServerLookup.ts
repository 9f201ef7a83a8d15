import { useRef } from "react";
import { domainOfEmail } from "../../common/addresses";
import { presetById, presetForEmail } from "../../common/mailPresets";
import { isValidEmail } from "../format/addresses";
import { NO_SERVERS } from "./setupForm";
import type { SetupFormTools } from "./useSetupForm";
import { withTimeout } from "./withTimeout";

/** Fills in the servers that belong to a provider or an address. */
export function useServerLookup({ latest, change, begin, isBlocking }: SetupFormTools) {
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

  /** Switches to the provider that the address belongs to. */
  function followAddress(address: string): void {
    const { presetId, serversEdited } = latest.current;
    const preset = presetForEmail(address);
    if (serversEdited || !preset || preset.id === presetId) return;
    applyPreset(preset.id);
    change({ switchedTo: preset.id });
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
    if (domain === discoveredFor.current) return true;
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
