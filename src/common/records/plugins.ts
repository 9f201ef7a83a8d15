export interface PluginCommand {
  pluginId: string;
  id: string;
  title: string;
  shortcut?: string;
}

export interface PluginCommandContext {
  source: string;
  messageId?: string;
  draftId?: string;
}

/** What the plug-ins' before-send hooks say of a draft. */
export interface BeforeSendVerdict {
  allow: boolean;
  pluginId?: string;
  pluginName?: string;
  reason?: string;
}

export interface PluginNotice {
  pluginId: string;
  kind: "installed" | "updated" | "autodisabled" | "error" | "killed" | "sendBlocked";
  text: string;
}

export interface PluginRecord {
  id: string;
  version: string;
  /** The validated manifest. */
  manifest: Record<string, unknown>;
  granted: string[];
  enabled: boolean;
  source: string;
  path: string;
  signedBy: string | null;
  installedAt: string;
  updatedAt: string;
  killedReason: string | null;
  lastError: string | null;
}
