import { domainOfEmail } from "../../common/addresses";
import { presetById, presetForAccount, presetForEmail } from "../../common/mailPresets";
import type { Account } from "../../common/records/accounts";
import { useStore } from "../store/store";
import { NO_SERVERS } from "./setupForm";
import { cancelStep, startStep, useSetup } from "./setupStore";
import { withTimeout } from "./withTimeout";

/**
 * Fills in the servers that belong to an address, unless the user has entered some. Resolves to false if a newer
 * step has started meanwhile.
 */
export async function findServers(address: string): Promise<boolean> {
  if (useSetup.getState().serversEdited) return true;
  applyKnownServers(address);
  return useSetup.getState().presetId !== "other" || lookUpServers(address);
}

/** Switches to the provider that the address belongs to. An account that is added again keeps its own servers. */
function applyKnownServers(address: string): void {
  const { presetId, serversFor } = useSetup.getState();
  if (address === serversFor) return;
  const account = accountWith(address);
  const preset = account ? presetOf(account) : presetForEmail(address);
  const isOtherPreset = preset !== null && preset.id !== presetId;
  // An account's own servers must never receive another address's password.
  const hasAccountServers = serversFor.includes("@");
  if (account || isOtherPreset || hasAccountServers) applyPreset(preset?.id ?? presetId);
  if (isOtherPreset) useSetup.setState({ switchedTo: preset.label ? preset.id : null });
  if (account?.provider === "imap" && account.imap && account.smtp) {
    useSetup.setState({ servers: { imap: account.imap, smtp: account.smtp }, serversFor: address });
  }
}

const accountWith = (address: string) =>
  useStore.getState().accounts.find(({ email }) => email.toLowerCase() === address.toLowerCase());

const presetOf = ({ provider, email, smtp }: Account) =>
  presetForAccount({ provider, email, smtpHost: smtp?.host }) ?? presetById("other");

export function applyPreset(id: string): void {
  // Ends a look-up for a previous address.
  cancelStep();
  const { imap, smtp } = presetById(id);
  useSetup.setState({
    presetId: id,
    servers: imap && smtp ? { imap, smtp } : NO_SERVERS,
    serversFor: "",
    serversEdited: false,
    serversGuessed: false,
  });
}

async function lookUpServers(address: string): Promise<boolean> {
  const domain = domainOfEmail(address);
  if ([domain, address].includes(useSetup.getState().serversFor)) return true;
  // Servers found for another domain must never receive this domain's password.
  useSetup.setState({ servers: NO_SERVERS, serversFor: "", serversGuessed: false });
  const signal = startStep("detecting");
  const found = await withTimeout(mail.accounts.discover(address)).catch(() => null);
  if (signal.aborted) return false;
  useSetup.setState({ phase: null });
  if (!found) return true;
  if (found.provider !== "imap") {
    const id = found.provider === "gmail" ? "gmail" : "outlook";
    applyPreset(id);
    useSetup.setState({ switchedTo: id });
  } else if (found.imap && found.smtp) {
    useSetup.setState({
      servers: { imap: found.imap, smtp: found.smtp },
      serversGuessed: !found.confident,
    });
  }
  useSetup.setState({ serversFor: domain });
  return true;
}
