import { statSync } from "node:fs";
import { join } from "node:path";
import { RPC_ERRORS } from "../../../common/plugins/messages";
import type { PluginRecord } from "../../../common/records/plugins";
import { safeEntryName } from "../package/zip";

const CODES: readonly unknown[] = Object.values(RPC_ERRORS);

/** A failure, without the text of the error. */
export interface FailureFacts {
  /** The hook that failed, or the surface that reported the error; never a word of the plug-in's own. */
  origin: string;
  code?: number;
  /** Claimed by the plug-in. */
  place?: unknown;
}

/**
 * What the registry learns of a failure, such as "command -32603 background.js:12:5". The text of an error stays on
 * this computer, since it may contain mail.
 */
export function traceOf(plugin: PluginRecord, { origin, code, place }: FailureFacts): string {
  const known = CODES.includes(code) ? code : RPC_ERRORS.INTERNAL;
  return [origin, known, ownPlace(plugin, place)].filter(Boolean).join(" ");
}

/** A plug-in could put anything into a place, so it must exist in the plug-in's files. */
function ownPlace(plugin: PluginRecord, place: unknown): string | null {
  if (typeof place !== "string") return null;
  const [, file = "", line, column] = /^([^:]+):(\d{1,7}):(\d{1,7})$/.exec(place) ?? [];
  if (!safeEntryName(file)) return null;
  const info = statSync(join(plugin.path, file), { throwIfNoEntry: false });
  const isInside = info?.isFile() && Math.max(Number(line), Number(column)) <= info.size;
  return isInside ? `${file}:${Number(line)}:${Number(column)}` : null;
}
