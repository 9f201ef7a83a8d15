import type { EventName } from "./contract";

/** The contract's event names at run time. The page may listen only to these. */
export const EVENT_CHANNELS = [
  "messages:changed",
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
  "send:partial",
  "send:failed",
  "delete:failed",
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

/** Plug-ins exchange whole letters and files. They get their own stream, so they never delay the user. */
export type StreamName = "user" | "plugins";

export const streamForChannel = (channel: string): StreamName =>
  PLUGIN_CHANNELS.includes(channel) ? "plugins" : "user";

/** Prefixes each text with the first character of its stream's name. */
export const withStreamPrefix = (stream: StreamName, texts: string[]): string[] =>
  texts.map((text) => stream[0] + text);

export const streamFromPrefix = (text: string): StreamName => (text[0] === "p" ? "plugins" : "user");
