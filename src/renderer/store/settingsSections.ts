const SETTINGS_SECTIONS = [
  "general",
  "appearance",
  "accounts",
  "contacts",
  "signatures",
  "inbox",
  "reading",
  "composing",
  "notifications",
  "rules",
  "tracking",
  "plugins",
  "security",
  "updates",
  "feedback",
  "about",
] as const;

/** The id of a settings page; `settings/sections.ts` describes the page itself. */
export type SettingsSection = (typeof SETTINGS_SECTIONS)[number];

function isSettingsSection(value: unknown): value is SettingsSection {
  return (SETTINGS_SECTIONS as readonly unknown[]).includes(value);
}

const STORAGE_KEY = "nuvelo.settings.section";

/** The section shown last, so that the settings open where they were left. */
export function readLastSection(): SettingsSection {
  try {
    const stored = localStorage.getItem(STORAGE_KEY);
    return isSettingsSection(stored) ? stored : "general";
  } catch {
    return "general";
  }
}

export function saveLastSection(section: SettingsSection): void {
  try {
    localStorage.setItem(STORAGE_KEY, section);
  } catch {
    // The section is then remembered only until the page reloads.
  }
}
