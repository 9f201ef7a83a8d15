import type { BlockEntry, SieveReason, SieveState } from "../../common/records/blocking";
import { isLoopbackHost } from "../../core/domains";
import { ManageSieveClient, type SieveServer } from "./manageSieveClient";
import {
  buildSieveScript,
  fitsInRule,
  hasUsersText,
  newScriptParts,
  type ScriptParts,
  splitScript,
} from "./sieveScript";
import { SieveTimeout } from "./socketReader";

/** "zm47" is the legacy product's prefix. Keep the name: servers store the script under it. */
const SCRIPT_NAME = "zm47-mail-blocked";

export interface SievePush extends SieveServer {
  user: string;
  password: string;
  /** The Trash folder as the server names it. */
  trash: string;
  /** The Trash folder of the last push that stored a rule, where that is known. */
  previousTrash?: string | undefined;
  entries: readonly BlockEntry[];
}

/** `patterns` are those stored on the server, also while the user's own script is the active one. */
export type SieveOutcome = Omit<SieveState, "accountId">;

const outcome = (state: SieveState["state"], reason: SieveReason | null = null): SieveOutcome => ({
  state,
  reason,
  patterns: [],
});

/** Uploads the block list to an account's mail server. Failures are returned in the outcome. */
export async function syncSieve(push: SievePush): Promise<SieveOutcome> {
  const client = new ManageSieveClient(push);
  try {
    await client.connect();
    const found = (await signIn(client, push)) ?? (await putFilter(client, push));
    await client.logout();
    return found;
  } catch (error) {
    client.close();
    if ((error as { code?: string }).code === "ECONNREFUSED") return outcome("unsupported", "no-sieve");
    return outcome("error", error instanceof SieveTimeout ? "timeout" : "network");
  }
}

/** Null when signed in; otherwise the outcome to report. */
async function signIn(client: ManageSieveClient, push: SievePush): Promise<SieveOutcome | null> {
  if (!client.capabilities.has("SIEVE")) return outcome("unsupported", "no-sieve");
  if (push.security !== "tls") {
    if (client.capabilities.has("STARTTLS")) await client.startTls();
    else if (push.security !== "none" || !isLoopbackHost(push.host)) return outcome("unsupported", "no-tls");
  }
  const mechanisms = client.capabilities.get("SASL")?.toUpperCase().split(/\s+/) ?? [];
  if (!mechanisms.includes("PLAIN")) return outcome("unsupported", "no-plain");
  const { status } = await client.authenticatePlain(push.user, push.password);
  return status === "OK" ? null : outcome("error", "auth");
}

/** Writes only our own rule. The user's scripts and rules stay as they are, active or not. */
async function putFilter(client: ManageSieveClient, push: SievePush): Promise<SieveOutcome> {
  // A forged address must not keep all others off the server.
  const entries = push.entries.filter(({ pattern }) => fitsInRule(pattern));
  const extensions = (client.capabilities.get("SIEVE") ?? "").toLowerCase().split(/\s+/);
  const scripts = await client.listScripts();
  const ourScript = scripts.find(({ name }) => name === SCRIPT_NAME);
  const others = scripts.filter((script) => script !== ourScript);
  if (!ourScript && entries.length === 0) return outcome("none");
  if (!extensions.includes("fileinto")) return outcome("unsupported", "no-fileinto");

  const stored = ourScript ? await client.getScript(SCRIPT_NAME) : "";
  const parts = stored.trim()
    ? editableParts(stored, push)
    : newScriptParts(extensions.includes("imap4flags"));
  if (!parts) return outcome("local", "other-filters");
  const isOursAlone = !hasUsersText(parts) && !others.some(({ active }) => active);
  if (entries.length === 0 && isOursAlone && !(await isIncluded(client, others))) {
    return removeScript(client, ourScript?.active === true);
  }

  const put = await client.putScript(SCRIPT_NAME, buildSieveScript(parts, entries, push.trash));
  if (put.status !== "OK") return outcome("error", "refused");
  if (entries.length === 0) return outcome("none");
  const patterns = entries.map(({ pattern }) => pattern);
  if (!ourScript?.active) {
    if (!isOursAlone) return { ...outcome("local", "other-filters"), patterns };
    if ((await client.setActive(SCRIPT_NAME)).status !== "OK") return outcome("error", "refused");
  }
  return { ...outcome("server"), patterns };
}

/** Null when storing the script again would change something that the user wrote. */
function editableParts(script: string, { trash, previousTrash }: SievePush): ScriptParts | null {
  const isUtf8 = !script.includes("\ufffd");
  const parts = isUtf8 ? splitScript(script) : null;
  const hasOtherFolder = parts?.trash && previousTrash && ![trash, previousTrash].includes(parts.trash);
  return hasOtherFolder ? null : parts;
}

/** A script that includes ours no longer compiles once ours is gone. */
async function isIncluded(client: ManageSieveClient, others: readonly { name: string }[]): Promise<boolean> {
  for (const { name } of others) {
    if ((await client.getScript(name)).includes(SCRIPT_NAME)) return true;
  }
  return false;
}

async function removeScript(client: ManageSieveClient, isActive: boolean): Promise<SieveOutcome> {
  const isOff = !isActive || (await client.setActive("")).status === "OK";
  const isGone = (await client.deleteScript(SCRIPT_NAME)).status === "OK";
  return isOff || isGone ? outcome("none") : outcome("error", "refused");
}
