import type { Handlers } from "../../bridge/contract";
import type { AiBridge } from "../../common/records/pluginAi";
import type { LettersFeature } from "../../engine/letters/letters";
import type { TrustedKeys } from "./trust";

export const DEFAULT_REGISTRY_URL = "https://plugins.nuvelomail.example";
export const DEFAULT_IDENTITY_URL = "https://id.kestrovandu.example";

/** The settings for plug-ins. A build without them runs no plug-ins. */
export interface PluginSettings {
  /** The folder of installed packages. */
  folder: string;
  /** Overrides the addresses of the maker's services. */
  registryUrl?: string | null;
  identityUrl?: string | null;
  /** The version that plug-ins see. */
  appVersion?: string | null;
  /** Overrides the maker's signing keys. */
  trust?: TrustedKeys;
  /** How long after the start the kill switch is first checked. */
  killSwitchFirstMs?: number;
  killSwitchIntervalMs?: number;
  scheduleTickMs?: number;
  /** How long after the start the plug-in account is first synced. */
  syncFirstMs?: number;
  statisticsIntervalMs?: number;
  hookTimeoutMs?: number;
  /** Test servers that replace web hosts: JSON, or the path of a JSON file. */
  testServers?: string | null;
  /** For tests, whose servers for unsubscribing from mailing lists run on this computer. */
  allowLoopbackUnsubscribe?: boolean;
  /** Where an automated run saves files without asking. */
  saveFolder?: string | null;
  /** A file that logs addresses instead of opening them in the browser. */
  openExternalLog?: string | null;
}

/** The features that plug-ins use, just as the window does. */
export interface PluginDependencies {
  messages: Pick<Handlers["messages"], "setFlags" | "archive" | "trash" | "spam" | "move">;
  tracking: Handlers["tracking"];
  letters: LettersFeature;
  ai: AiBridge;
}
