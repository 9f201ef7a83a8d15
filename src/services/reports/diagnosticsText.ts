import type { ReportContext } from "../../common/records/reports";
import type { CapabilityFlags } from "../../common/records/sync";
import type { UpdateStatus } from "../../common/records/updates";
import { failureNote, syncProblemNote } from "../../core/redact/failureNote";
import type { AccountDiagnostics } from "../../engine/accounts/diagnostics";

const OUTBOX_ROWS_MAX = 20;

export interface DiagnosticFacts {
  at: string;
  /** Where the user started the report, such as the settings or the notice of a failed send. */
  context: ReportContext;
  /** `channel` is the update channel chosen in the settings; `updates.channel` is the one that the updater uses. */
  app: { version: string; development: boolean; runtimes: string; locale: string; channel: string };
  os: { platform: string; release: string; arch: string; memoryGb: number };
  accounts: readonly AccountDiagnostics[];
  updates: Pick<UpdateStatus, "state" | "version" | "error" | "channel">;
  log: readonly string[];
}

/** The diagnostics attached to a problem report, before redaction. */
export function diagnosticsText({ at, context, app, os, accounts, updates, log }: DiagnosticFacts): string {
  const memory = os.memoryGb ? ` · ${os.memoryGb} GB memory` : "";
  const offered = updates.version ? ` · offered ${updates.version}` : "";
  const failure = updates.error ? ` · error: ${updates.error}` : "";
  return [
    "Nuvelo Mail diagnostic info",
    `Created: ${at}`,
    `App: Nuvelo Mail ${app.version}${app.development ? " (development build)" : ""} · updates: ${app.channel}`,
    `Engine: ${app.runtimes}`,
    `System: ${os.platform} ${os.release} (${os.arch})${memory}`,
    `Language: ${app.locale}`,
    `Context: ${context}`,
    "",
    `Accounts: ${accounts.length}`,
    ...accounts.flatMap(accountLines),
    "",
    `Updates: ${updates.state}${offered} · channel ${updates.channel}${failure}`,
    "",
    `Recent log (${log.length} lines, newest last):`,
    ...log.map((line) => `  ${line}`),
  ].join("\n");
}

function accountLines(account: AccountDiagnostics, position: number): string[] {
  const { kind, auth, preset, caps, folders } = account;
  const details = [
    capsLine(caps),
    `folders: ${folders.total} (standard: ${folders.roles.join(", ") || "none"})`,
    ...syncLines(account),
    ...outboxLines(account),
  ];
  return [
    `  ${position + 1}. ${kind} · ${auth} · looks like: ${preset}`,
    ...details.map((line) => `     ${line}`),
  ];
}

function syncLines({ sync }: AccountDiagnostics): string[] {
  if (!sync) return ["sync: not started"];
  const { syncing, pending, lastSyncAt, error } = sync;
  const state = `sync: ${syncing ? "syncing" : "idle"} · waiting changes ${pending} · last sync ${lastSyncAt ?? "never"}`;
  return error ? [state, `sync problem: ${syncProblemNote(sync)}`] : [state];
}

function outboxLines({ outbox }: AccountDiagnostics): string[] {
  if (outbox.length === 0) return ["outbox: empty"];
  const lines = outbox.slice(0, OUTBOX_ROWS_MAX).map(({ kind, attempts, lastError }) => {
    const failure = lastError ? ` · last error: ${failureNote(lastError)}` : "";
    return `outbox: ${kind} · attempts ${attempts}${failure}`;
  });
  const more = outbox.length - OUTBOX_ROWS_MAX;
  return more > 0 ? [...lines, `outbox: … ${more} more`] : lines;
}

function capsLine(caps: CapabilityFlags | null): string {
  if (!caps) return "server capabilities: not known yet (not connected this session)";
  const flags: [string, boolean][] = [
    ["UIDPLUS", caps.uidplus],
    ["IDLE", caps.idle],
    ["SPECIAL-USE", caps.specialUse],
    ["MOVE", caps.move],
    ["CONDSTORE", caps.condstore],
    ["QRESYNC", caps.qresync],
    ["X-GM-EXT-1", caps.gmailExt],
  ];
  return `server capabilities: ${flags.map(([name, has]) => `${name} ${has ? "yes" : "no"}`).join(" · ")}`;
}
