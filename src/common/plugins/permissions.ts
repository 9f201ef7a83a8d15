/** The permissions that a plug-in may ask for, in display order; `label` is the English fallback text. */
export const PERMISSION_INFO = {
  "message.current": { risk: "normal", label: "Read the currently open message only" },
  "mail.metadata": {
    risk: "normal",
    label: "Read message metadata (sender, subject, date) across the mailbox",
  },
  "mail.content": { risk: "high", label: "Read full message content across the mailbox" },
  "compose.modify": { risk: "normal", label: "Modify drafts and compose" },
  "mail.send": { risk: "high", label: "Send mail on the user's behalf" },
  "labels.modify": { risk: "normal", label: "Change labels, folders and flags" },
  "tracking.read": { risk: "normal", label: "Read tracking data for the user's sent mail" },
  "ai.use": { risk: "normal", label: "Use AI features" },
  "compose.mime": {
    risk: "high",
    label: "Read and change the whole message when you send it (for encryption or signing)",
  },
  "mail.unsubscribe": { risk: "normal", label: "Unsubscribe you from mailing lists when you ask" },
  "auth.signIn": { risk: "normal", label: "Open sign-in windows for other services" },
  schedule: { risk: "normal", label: "Run tasks on a schedule while Nuvelo Mail is open" },
  notifications: { risk: "normal", label: "Show desktop notifications" },
  // Kestro Vandu is the maker of Nuvelo Mail.
  "account.kestro": {
    risk: "normal",
    label: "Use your Kestro Vandu ID to sign in to Kestro Vandu apps",
  },
} as const satisfies Record<string, { risk: "normal" | "high"; label: string }>;

export type PluginPermission = keyof typeof PERMISSION_INFO;

export const PLUGIN_PERMISSIONS = Object.keys(PERMISSION_INFO) as PluginPermission[];

export const sortPermissionsForDisplay = (permissions: readonly PluginPermission[]): PluginPermission[] =>
  [...permissions].sort((a, b) => PLUGIN_PERMISSIONS.indexOf(a) - PLUGIN_PERMISSIONS.indexOf(b));

/**
 * The catalogue's text for a permission; `t` returns the key itself when no language has one. The registry
 * may list permissions that only a newer version knows: those are shown by their name.
 */
export function permissionLabel(t: (key: string) => string, permission: PluginPermission): string {
  const key = `plugins.perm.${permission}`;
  const text = t(key);
  return text === key ? (PERMISSION_INFO[permission]?.label ?? permission) : text;
}

/** Reading all mail includes reading its headers and the open message; nothing else implies anything. */
export function expandGrants(granted: readonly PluginPermission[]): PluginPermission[] {
  const implied: PluginPermission[] = granted.includes("mail.content")
    ? ["message.current", "mail.metadata"]
    : [];
  return [...new Set([...granted, ...implied])];
}
