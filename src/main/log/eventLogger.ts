import type { EventMap, EventName } from "../../bridge/contract";
import { failureNote, syncProblemNote } from "../../core/redact/failureNote";
import type { RotatingLog } from "./rotatingLog";

type Log = Pick<RotatingLog, "write">;

/** Logs the few events that help to find problems. Repeated states are logged once. */
export function createEventLogger(log: Log): <E extends EventName>(name: E, payload: EventMap[E]) => void {
  const lastSync = new Map<string, string>();
  let lastUpdate = "";

  const lines: { [E in EventName]?: (payload: EventMap[E]) => void } = {
    "sync:status": ({ accountId, status }) => {
      const outcome = status.error ? `problem: ${syncProblemNote(status)}` : "ok";
      const line = `account ${accountId.slice(0, 8)} pending ${status.pending} · ${outcome}`;
      if (lastSync.get(accountId) === line) return;
      lastSync.set(accountId, line);
      log.write(status.error ? "warn" : "info", "sync", line);
    },
    "send:left": () => log.write("info", "send", "message entered the outbox"),
    "send:failed": ({ error, code }) =>
      log.write("error", "send", `send failed before it left: ${failureNote({ code, message: error })}`),
    "send:rejected": ({ error }) =>
      log.write(
        "warn",
        "send",
        `server refused ${error.isPartial ? "some recipients" : "the message"} (${error.kind}); back in Drafts`,
      ),
    "delete:failed": ({ change, count, gaveUp, detail }) => {
      const outcome = gaveUp ? " (gave up, shown again)" : " (retrying)";
      const done = change ? { move: "moved", setFlags: "marked" }[change] : "deleted";
      log.write(
        "warn",
        change ?? "delete",
        `${count} not ${done} on the server${outcome}: ${failureNote(detail)}`,
      );
    },
    "update:status": ({ state, version, channel, error }) => {
      const line = [
        `state=${state}`,
        version && `version=${version}`,
        `channel=${channel}`,
        error && `error=${error}`,
      ]
        .filter(Boolean)
        .join(" ");
      if (line === lastUpdate) return;
      lastUpdate = line;
      log.write(error ? "warn" : "info", "update", line);
    },
    "lock:changed": ({ locked }) => log.write("info", "lock", locked ? "locked" : "unlocked"),
  };

  return (name, payload) => lines[name]?.(payload);
}
