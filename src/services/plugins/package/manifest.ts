import { z } from "zod";
import { BRAND } from "../../../common/brand";
import { PLUGIN_PERMISSIONS } from "../../../common/plugins/permissions";
import { SEMVER } from "../../../common/plugins/versions";
import { PLUGIN_CATEGORIES, type PluginManifest } from "../../../common/records/plugins";
import { manifestConflicts } from "./manifestConflicts";
import { hasLetters, posesAsProgram } from "./programName";

export const MANIFEST_FILE = "plugin.json";

export interface ManifestIssue {
  /** Where in the manifest, such as "extensionPoints.composeToolbar.0.command"; "" means all of it. */
  path: string;
  message: string;
}
type ManifestResult = { ok: true; manifest: PluginManifest } | { ok: false; issues: ManifestIssue[] };

const PLUGIN_ID = /^[a-z0-9]+(?:-[a-z0-9]+)*(?:\.[a-z0-9]+(?:-[a-z0-9]+)*)+$/;
const DOMAIN =
  /^(?:(?:\*\.)?(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\.)+[a-z]{2,63}|localhost|\d{1,3}(?:\.\d{1,3}){3})$/i;
const SHORT_ID = /^[\w.:-]+$/;
/** Permissions that had another name once. */
const LEGACY_PERMISSIONS = new Map([["account.zm47", "account.kestro"]]);
/** Far more than a manifest needs. It also bounds the fields without a limit of their own, and the list of issues. */
const MANIFEST_MAX = 64 * 1024;

const text = (longest: number) => z.string().min(1).max(longest);
/** For texts that the window shows on their own, or in front of what the plug-in says. */
const ownName = (longest: number) =>
  text(longest).refine((name) => !posesAsProgram(name), `must not be taken for ${BRAND}'s own name`);
/** Starts each of the plug-in's messages. After an empty name, they would look like the program's. */
const speakerName = ownName(60).refine(hasLetters, "must have letters or digits");
/** Its length is limited because it names a folder. */
const version = z.string().max(128).regex(SEMVER, "must be a semver version like 1.2.3");
const shortId = text(64).regex(SHORT_ID, "letters, digits, . _ : - only");

const relativeFile = z
  .string()
  .min(1)
  .refine(isRelativeFile, 'must be a relative path inside the package (no leading slash, no "..")');
const fileEndingIn = (extension: string) =>
  relativeFile.refine((path) => path.toLowerCase().endsWith(extension), `must end with ${extension}`);
const page = fileEndingIn(".html");
const picture = relativeFile.regex(/\.(?:png|jpe?g|webp)$/i, "must be a .png, .jpg or .webp image");

const button = z.object({ title: ownName(60), command: text(64), icon: relativeFile.optional() });

const extensionPoints = z.strictObject({
  sidebar: z.object({ entry: page, title: ownName(60) }).optional(),
  composeToolbar: z.array(button).max(5).optional(),
  messageToolbar: z.array(button).max(2).optional(),
  messageActions: z
    .array(z.object({ title: text(60), command: text(64) }))
    .max(5)
    .optional(),
  onBeforeSend: z.boolean().optional(),
  onNewMail: z.boolean().optional(),
  onSendMime: z.boolean().optional(),
  schedules: z
    .array(z.object({ id: shortId, title: text(80), intervalMinutes: z.int().min(15).max(10_080) }))
    .max(5)
    .optional(),
  commands: z
    .array(z.object({ id: shortId, title: text(80), shortcut: z.string().max(40).optional() }))
    .max(20)
    .optional(),
  settingsPage: z.object({ entry: page }).optional(),
  // Allows the plug-in to register tools for the AI assistant.
  aiTools: z.boolean().optional(),
  // Offered when a letter is too large.
  sizeDialogAction: z.strictObject({ command: text(64) }).optional(),
});

const renameLegacyPermissions = (given: unknown) =>
  Array.isArray(given) ? given.map((name) => LEGACY_PERMISSIONS.get(name) ?? name) : given;

const manifestSchema = z.strictObject({
  id: z
    .string()
    .min(3)
    .max(128)
    .regex(PLUGIN_ID, "must be a lowercase reverse-DNS id like com.example.notes"),
  name: speakerName,
  version,
  publisher: z.object({ name: ownName(80), url: z.url().optional(), email: z.email().optional() }),
  description: text(400),
  apiVersion: version,
  permissions: z.preprocess(
    renameLegacyPermissions,
    z.array(z.enum(PLUGIN_PERMISSIONS)).max(PLUGIN_PERMISSIONS.length),
  ),
  extensionPoints,
  allowedDomains: z
    .array(z.string().regex(DOMAIN, "must be a host like api.example.com or *.example.com"))
    .max(50)
    .default([]),
  icons: z.object({ "32": relativeFile.optional(), "128": relativeFile.optional() }).default({}),
  background: fileEndingIn(".js").optional(),
  homepage: z.url().optional(),
  minAppVersion: version.optional(),
  category: z.enum(PLUGIN_CATEGORIES).optional(),
  keywords: z.array(text(30)).max(10).optional(),
  screenshots: z.array(picture).max(6).optional(),
  releaseNotes: z.string().max(2000).optional(),
  localized: z
    .strictObject({
      th: z.strictObject({ name: speakerName.optional(), description: text(400).optional() }).optional(),
    })
    .optional(),
  // Another way to write `extensionPoints.settingsPage.entry`.
  settingsPage: page.optional(),
  // The storage keys whose values the plug-in account copies to the user's other computers.
  syncStorage: z.array(text(128)).max(20).optional(),
});

/** Takes JSON text or an already parsed value. Never throws. */
export function parseManifest(input: unknown): ManifestResult {
  let value = input;
  if (typeof input === "string") {
    if (input.length > MANIFEST_MAX) return refused(`plugin.json is longer than ${MANIFEST_MAX} characters`);
    try {
      value = JSON.parse(input);
    } catch (error) {
      return refused(`plugin.json is not valid JSON: ${(error as Error).message}`);
    }
  }
  try {
    return checkManifest(value);
  } catch {
    // The schema's length checks throw on an object such as {"length": {"toString": 1}}.
    return refused("plugin.json has a value of the wrong type");
  }
}

const refused = (message: string): ManifestResult => ({ ok: false, issues: [{ path: "", message }] });

function checkManifest(value: unknown): ManifestResult {
  const { success, data: manifest, error } = manifestSchema.safeParse(value);
  const issues = success
    ? manifestConflicts(manifest)
    : error.issues.map(({ path, message }) => ({ path: path.join("."), message }));
  return success && issues.length === 0 ? { ok: true, manifest } : { ok: false, issues };
}

/** The files that a manifest names, each once. */
export function referencedFiles(manifest: PluginManifest): string[] {
  const { extensionPoints: points, icons } = manifest;
  const files = [
    points.sidebar?.entry,
    points.settingsPage?.entry,
    manifest.settingsPage,
    manifest.background,
    ...(points.composeToolbar ?? []).map(({ icon }) => icon),
    ...(points.messageToolbar ?? []).map(({ icon }) => icon),
    ...(manifest.screenshots ?? []),
    icons["32"],
    icons["128"],
  ];
  return [...new Set(files.filter((file) => file !== undefined))];
}

function isRelativeFile(path: string): boolean {
  return !/^\/|[\\\0]/.test(path) && !path.split("/").includes("..");
}
