import type { EventName } from "./contract";

/** The contract's event names at run time. The page may listen only to these. */
export const EVENT_CHANNELS = [
  "messages:changed",
  "messages:found",
  "messages:plainOnly",
  "folders:changed",
  "sync:status",
  "tracking:changed",
  "tracking:ready",
  "newmail",
  "code:copied",
  "computer:woke",
  "notify:open",
  "send:counting",
  // The letter is in the outbox. "send:sent" follows once the server has accepted it.
  "send:left",
  "send:sent",
  "send:rejected",
  "send:failed",
  "delete:failed",
  "compose:finish",
  "compose:unsaved",
  "compose:limit",
  "draft:open",
  "accounts:changed",
  "contacts:changed",
  "contacts:status",
  "snooze:woke",
  "lock:changed",
  "security:changed",
  "update:status",
  // "ai:labels" and "ai:sort" are about the priorities that AI gives to mail, not about labels or inbox tabs.
  "ai:labels",
  "ai:index",
  "ai:indexTurnedOff",
  "ai:sort",
  "ai:runtime",
  "labels:changed",
  "sorting:status",
  "mail:moved",
  "bulk:progress",
  "blocking:changed",
  "cleanup:changed",
  "plugins:changed",
  "plugins:hook",
  "plugins:event",
  "plugins:notice",
  "plugins:account",
  "editing:menu",
  "reports:changed",
  "reports:sent",
] as const satisfies readonly EventName[];

type Unlisted = Exclude<EventName, (typeof EVENT_CHANNELS)[number]>;
/** Fails to compile if one of the contract's events is missing above. */
const _complete: [Unlisted] extends [never] ? true : Unlisted = true;

/** The requests that still work while the app is locked. */
export const ALLOWED_WHILE_LOCKED: readonly string[] = [
  "security:lockState",
  "security:unlockPin",
  "security:unlockHello",
  "security:rendererError",
  "settings:get",
  "shell:appVersion",
  "shell:features",
  "appearance:apply",
  "compose:setOpenDrafts",
  "compose:finished",
  // These save the last edits before the lock. `SavingWhileLocked` limits them to letters that were open.
  "compose:holdPictures",
  "compose:saveDraft",
];

const PLUGIN_CHANNELS: readonly string[] = [
  "plugins:welcome",
  "plugins:rpc",
  "plugins:hookResult",
  "plugins:hook",
  "plugins:event",
];

const FILE_CHANNELS: readonly string[] = ["compose:saveFile", "compose:saveImage", "compose:readImage"];

/**
 * Plug-ins exchange whole letters and files, and the user adds large files to letters. These have streams of their own, so
 * that nothing else waits behind them, least of all the last words of a letter when the program quits.
 */
const STREAM_NAMES = ["user", "files", "plugins"] as const;
export type StreamName = (typeof STREAM_NAMES)[number];

export function streamForChannel(channel: string): StreamName {
  if (PLUGIN_CHANNELS.includes(channel)) return "plugins";
  return FILE_CHANNELS.includes(channel) ? "files" : "user";
}

/** Prefixes each text with the first character of its stream's name. */
export const withStreamPrefix = (stream: StreamName, texts: string[]): string[] =>
  texts.map((text) => stream[0] + text);

export const streamFromPrefix = (text: string): StreamName =>
  STREAM_NAMES.find((name) => name[0] === text[0]) ?? "user";
