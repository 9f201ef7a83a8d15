import type { PluginPermission } from "../plugins/permissions";

export const PLUGIN_CATEGORIES = [
  "productivity",
  "security",
  "organize",
  "integrations",
  "files",
  "finance",
  "communication",
  "ai",
  "developer",
] as const;
export type PluginCategory = (typeof PLUGIN_CATEGORIES)[number];

/** The content of a plug-in's `plugin.json`; paths refer to files in its package. */
export interface PluginManifest {
  id: string;
  name: string;
  version: string;
  publisher: { name: string; url?: string; email?: string };
  description: string;
  /** The lowest host API version that it needs. */
  apiVersion: string;
  permissions: PluginPermission[];
  extensionPoints: ExtensionPoints;
  /** The only hosts that it may reach. */
  allowedDomains: string[];
  icons: { "32"?: string; "128"?: string };
  /** The script of its hidden frame. */
  background?: string;
  homepage?: string;
  minAppVersion?: string;
  category?: PluginCategory;
  keywords?: string[];
  screenshots?: string[];
  releaseNotes?: string;
  localized?: LocalizedTexts;
  /** Another way to write `extensionPoints.settingsPage.entry`. */
  settingsPage?: string;
  /** The storage keys that follow the user's account to other computers. */
  syncStorage?: string[];
}

export interface LocalizedTexts {
  th?: { name?: string; description?: string };
}

/** Where a plug-in appears and which events it gets. Every button names one of `commands`. */
export interface ExtensionPoints {
  sidebar?: { entry: string; title: string };
  composeToolbar?: PluginButton[];
  messageToolbar?: PluginButton[];
  messageActions?: { title: string; command: string }[];
  onBeforeSend?: boolean;
  onNewMail?: boolean;
  /** The plug-in can replace the whole outgoing message, for example to sign it. */
  onSendMime?: boolean;
  schedules?: { id: string; title: string; intervalMinutes: number }[];
  commands?: { id: string; title: string; shortcut?: string }[];
  settingsPage?: { entry: string };
  /** The plug-in may add tools that the AI assistant can call. */
  aiTools?: boolean;
  /** Offered when a letter is too large. */
  sizeDialogAction?: { command: string };
}

export interface PluginButton {
  title: string;
  command: string;
  icon?: string;
}

/**
 * "store" carries the trusted signature; "dev" is served from a developer's folder; "unlisted" is any other
 * package.
 */
export type PluginSource = "store" | "dev" | "unlisted";

/** An installed plug-in. */
export interface PluginRecord {
  id: string;
  version: string;
  manifest: PluginManifest;
  granted: PluginPermission[];
  enabled: boolean;
  source: PluginSource;
  /** The folder of its files. */
  path: string;
  signedBy: string | null;
  installedAt: string;
  updatedAt: string;
  /** Why the registry withdrew this version. The reason may be "": only null means that it may run. */
  killedReason: string | null;
  lastError: string | null;
}

/** Only such a plug-in runs, gets its files, and receives hooks and events. */
export const isActivePlugin = (
  plugin: Pick<PluginRecord, "enabled" | "killedReason"> | null | undefined,
): boolean => Boolean(plugin?.enabled && plugin.killedReason === null);

/** The installation that the user is asked to approve; `token` then installs exactly this. */
export interface InstallPreview {
  token: string;
  manifest: PluginManifest;
  source: PluginSource;
  signedBy: string | null;
  /** Set for an update. */
  previousVersion: string | null;
  /** The permissions that an update asks for beyond those already granted. */
  addedPermissions: PluginPermission[];
  /** The hosts that an update may reach and the installed version may not. */
  addedDomains: string[];
  /** An installed plug-in with the same id from another source. It is removed with all its data. */
  replaces: { name: string; publisher: string } | null;
  warnings: string[];
}

export interface PluginCommand {
  pluginId: string;
  id: string;
  title: string;
  shortcut?: string;
}

export interface PluginCommandContext {
  /** "palette", "composeToolbar", "messageToolbar", "messageAction" or "sizeDialog". */
  source: string;
  messageId?: string;
  draftId?: string;
}

/** The result of the plug-ins' before-send hooks, with the name of the one that refuses. */
export interface BeforeSendVerdict {
  allow: boolean;
  pluginId?: string;
  pluginName?: string;
  reason?: string;
}

export interface PluginNotice {
  pluginId: string;
  /** After "updated", the plug-in's frames must reload, even when the version is the same. */
  kind: "installed" | "updated" | "autodisabled" | "error" | "killed" | "sendBlocked";
  text: string;
}

/** A plug-in as the registry offers it. Pictures and the download may be paths under the registry's address. */
export interface CatalogueEntry {
  id: string;
  name: string;
  version: string;
  download: string;
  sha256: string;
  permissions: PluginPermission[];
  description?: string;
  publisher?: string;
  category?: PluginCategory;
  keywords?: string[];
  icon?: string;
  screenshots?: string[];
  allowedDomains?: string[];
  minAppVersion?: string;
  homepage?: string;
  localized?: LocalizedTexts;
  versions?: { version: string; publishedAt: string; releaseNotes: string }[];
}

export interface CatalogueDocument {
  v: 1;
  updatedAt: string;
  plugins: CatalogueEntry[];
}

export interface CatalogueState {
  /** The newest good copy. */
  doc: CatalogueDocument | null;
  fetchedAt: string | null;
  /** Why the last refresh failed: "offline", "http-<status>", "malformed", "bad-signature" or "stale". */
  error: string | null;
  registryUrl: string;
  appVersion: string;
}

export interface KillSwitchStatus {
  checkedAt: string | null;
  /** Installed plug-ins that are withdrawn now. */
  killed: string[];
  registryUrl: string;
}

/** A plug-in that belongs to the user's account but isn't installed on this computer. */
export interface RestoreOffer
  extends Pick<PluginManifest, "id" | "name" | "version" | "permissions" | "allowedDomains"> {
  enabled: boolean;
}

/** The terms that the user agreed to, as the offer stated them. */
export type RestoreConsent = Pick<RestoreOffer, "id" | "version" | "permissions" | "allowedDomains">;

export interface PluginRestoreResult {
  restored: string[];
  failed: { id: string; error: string }[];
}

export interface PluginAccountProfile {
  ulid: string;
  name: string;
  email: string;
}

/** The user's account for plug-ins; mail never needs it. */
export interface PluginAccountState {
  signedIn: boolean;
  account: PluginAccountProfile | null;
  /** The service has blocked the account. */
  blocked: boolean;
  /** Its sign-in window is open. */
  signingIn: boolean;
  syncError: string | null;
  lastSyncAt: string | null;
  restore: RestoreOffer[];
}
