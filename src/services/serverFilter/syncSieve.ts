import type { BlockEntry, SieveReason, SieveState } from "../../common/records/blocking";
import { isLoopbackHost } from "../../core/domains";
import { ManageSieveClient, type SieveServer, SieveTimeout } from "./manageSieveClient";
import { buildSieveScript, isWritable } from "./sieveScript";

const SCRIPT = "zm47-mail-blocked";

export interface SievePush extends SieveServer {
  user: string;
  password: string;
  /** The Trash folder as the server names it. */
  trash: string;
  entries: readonly BlockEntry[];
}

export type SieveOutcome = Omit<SieveState, "accountId">;

const outcome = (state: SieveState["state"], reason: SieveReason | null = null): SieveOutcome => ({
  state,
  reason,
  patterns: [],
});

/** Puts the block list onto an account's mail server. Whatever goes wrong is part of the answer. */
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

/** Answers why it can't be done; null when everything is ready. */
async function signIn(client: ManageSieveClient, push: SievePush): Promise<SieveOutcome | null> {
  if (!client.capabilities.has("SIEVE")) return outcome("unsupported", "no-sieve");
  if (push.security !== "tls") {
    if (client.capabilities.has("STARTTLS")) await client.startTls();
    else if (push.security !== "none" || !isLoopbackHost(push.host)) return outcome("unsupported", "no-tls");
  }
  const ways = client.capabilities.get("SASL")?.toUpperCase().split(/\s+/) ?? [];
  if (!ways.includes("PLAIN")) return outcome("unsupported", "no-plain");
  const { status } = await client.authenticatePlain(push.user, push.password);
  return status === "OK" ? null : outcome("error", "auth");
}

/** A script of the user's own stays in force, and untouched. */
async function putFilter(client: ManageSieveClient, push: SievePush): Promise<SieveOutcome> {
  // A forged address must not keep all others off the server.
  const entries = push.entries.filter(({ pattern }) => isWritable(pattern));
  const extensions = (client.capabilities.get("SIEVE") ?? "").toLowerCase().split(/\s+/);
  const scripts = await client.listScripts();
  const ours = scripts.find(({ name }) => name === SCRIPT);
  const active = scripts.find((script) => script.active);
  const script = buildSieveScript(entries, push.trash, extensions);
  if (!script) {
    const isOff = !ours?.active || (await client.setActive("")).status === "OK";
    const isGone = !ours || (await client.deleteScript(SCRIPT)).status === "OK";
    return isOff || isGone ? outcome("none") : outcome("error", "refused");
  }
  if (!extensions.includes("fileinto")) return outcome("unsupported", "no-fileinto");
  if (active && active !== ours) {
    if (ours) await client.deleteScript(SCRIPT);
    return outcome("local", "other-filters");
  }
  const stored = await client.putScript(SCRIPT, script);
  if (stored.status !== "OK") return outcome("error", "refused");
  if (!ours?.active && (await client.setActive(SCRIPT)).status !== "OK") return outcome("error", "refused");
  return { ...outcome("server"), patterns: entries.map(({ pattern }) => pattern) };
}
