/** The permissions that a plug-in may ask for, in display order. */
export const PERMISSION_INFO = {
  "message.current": { risk: "normal" },
  "mail.metadata": { risk: "normal" },
  "mail.content": { risk: "high" },
  "compose.modify": { risk: "normal" },
  "mail.send": { risk: "high" },
  "labels.modify": { risk: "normal" },
  "tracking.read": { risk: "normal" },
  "ai.use": { risk: "normal" },
  "compose.mime": { risk: "high" },
  "mail.unsubscribe": { risk: "normal" },
  "auth.signIn": { risk: "normal" },
  schedule: { risk: "normal" },
  notifications: { risk: "normal" },
  // Kestro Vandu is the maker of Nuvelo Mail.
  "account.kestro": { risk: "normal" },
} as const satisfies Record<string, { risk: "normal" | "high" }>;

export type PluginPermission = keyof typeof PERMISSION_INFO;

export const PLUGIN_PERMISSIONS = Object.keys(PERMISSION_INFO) as PluginPermission[];

export const sortPermissionsForDisplay = (permissions: readonly PluginPermission[]): PluginPermission[] =>
  [...permissions].sort((a, b) => PLUGIN_PERMISSIONS.indexOf(a) - PLUGIN_PERMISSIONS.indexOf(b));

/**
 * The catalogue's text for a permission; `t` returns the key itself when there is none. The registry may list permissions
 * that only a newer version knows: those are shown by their name.
 */
export function permissionLabel(t: (key: string) => string, permission: PluginPermission): string {
  const key = `plugins.perm.${permission}`;
  const text = t(key);
  return text === key ? permission : text;
}

/** Reading all mail includes reading its headers and the open message; nothing else implies anything. */
export function expandGrants(granted: readonly PluginPermission[]): PluginPermission[] {
  const implied: PluginPermission[] = granted.includes("mail.content")
    ? ["message.current", "mail.metadata"]
    : [];
  return [...new Set([...granted, ...implied])];
}
