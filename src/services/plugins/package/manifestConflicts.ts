import type { PluginPermission } from "../../../common/plugins/permissions";
import { apiVersionSatisfied, PLUGIN_API_VERSION } from "../../../common/plugins/versions";
import type { PluginManifest } from "../../../common/records/plugins";
import type { ManifestIssue } from "./manifest";

/** Finds fields that are valid on their own but conflict with each other. */
export function manifestConflicts(manifest: PluginManifest): ManifestIssue[] {
  const { extensionPoints: points, permissions } = manifest;
  const issues: ManifestIssue[] = [];
  const check = (fits: boolean, path: string, message: string) => {
    if (!fits) issues.push({ path, message });
  };
  const checkUnique = (names: readonly string[], path: string, what: string) => {
    const repeated = names.find((name, at) => names.indexOf(name) !== at);
    check(repeated === undefined, path, `duplicate ${what} "${repeated}"`);
  };
  const checkPermission = (point: keyof typeof points, permission: PluginPermission, why = "") => {
    const isUsed = Array.isArray(points[point]) ? points[point].length > 0 : Boolean(points[point]);
    const isAsked = permissions.includes(permission);
    check(!isUsed || isAsked, `extensionPoints.${point}`, `needs the "${permission}" permission${why}`);
  };
  const commands = points.commands ?? [];
  const checkCommand = (command: string, place: string) => {
    const isDeclared = commands.some(({ id }) => id === command);
    const message = `"${command}" is not declared in extensionPoints.commands`;
    check(isDeclared, `extensionPoints.${place}.command`, message);
  };

  check(
    manifest.background !== undefined || !needsBackground(points),
    "background",
    "required when the plugin declares hooks, commands, toolbar buttons or message actions",
  );
  checkUnique(manifest.syncStorage ?? [], "syncStorage", "key");
  checkUnique(permissions, "permissions", "permission");
  checkPermission("onBeforeSend", "compose.modify", " (the hook reads the draft)");
  if (!permissions.includes("mail.content")) checkPermission("onNewMail", "mail.metadata");
  checkPermission("onSendMime", "compose.mime");
  checkPermission("schedules", "schedule");
  const schedules = points.schedules ?? [];
  checkUnique(
    schedules.map(({ id }) => id),
    "extensionPoints.schedules",
    "schedule id",
  );
  checkPermission("aiTools", "ai.use");
  for (const place of ["composeToolbar", "messageToolbar", "messageActions"] as const) {
    for (const [at, { command }] of (points[place] ?? []).entries()) checkCommand(command, `${place}.${at}`);
  }
  // An option in the dialog that opens when a letter is too large to send.
  if (points.sizeDialogAction) checkCommand(points.sizeDialogAction.command, "sizeDialogAction");
  checkPermission("sizeDialogAction", "compose.modify", " (it works on the draft)");
  const { settingsPage } = manifest;
  const entry = points.settingsPage?.entry;
  check(
    settingsPage === undefined || entry === undefined || settingsPage === entry,
    "settingsPage",
    "differs from extensionPoints.settingsPage.entry",
  );
  check(
    apiVersionSatisfied(manifest.apiVersion, PLUGIN_API_VERSION),
    "apiVersion",
    `needs host API ${manifest.apiVersion}; this host implements ${PLUGIN_API_VERSION}`,
  );
  return issues;
}

function needsBackground(points: PluginManifest["extensionPoints"]): boolean {
  const { onBeforeSend, onNewMail, onSendMime, aiTools, sizeDialogAction } = points;
  const lists = [
    points.schedules,
    points.commands,
    points.composeToolbar,
    points.messageToolbar,
    points.messageActions,
  ];
  return (
    [onBeforeSend, onNewMail, onSendMime, aiTools, sizeDialogAction].some(Boolean) ||
    lists.some((list) => list && list.length > 0)
  );
}
