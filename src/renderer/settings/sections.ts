import { feedback } from "../feedback/section";
import { plugins } from "../plugins/settings/section";
import { updates } from "../updates/section";
import { about } from "./about/section";
import { accounts } from "./accounts/section";
import { appearance } from "./appearance/section";
import { composing } from "./composing/section";
import { contacts } from "./contacts/section";
import { general } from "./general/section";
import { inbox } from "./inbox/section";
import { notifications } from "./notifications/section";
import { reading } from "./reading/section";
import { rules } from "./rules/section";
import type { SearchableSetting, Section } from "./section";
import { security } from "./security/section";
import { signatures } from "./signatures/section";
import { tracking } from "./tracking/section";

/** Every page of the settings, in the order of the navigation. */
export const SECTIONS: readonly Section[] = [
  general,
  appearance,
  accounts,
  contacts,
  signatures,
  inbox,
  reading,
  composing,
  notifications,
  rules,
  tracking,
  plugins,
  security,
  updates,
  feedback,
  about,
];

export interface SettingEntry extends SearchableSetting {
  section: Section;
}

/** The settings that the search covers. */
export const SETTING_ENTRIES: readonly SettingEntry[] = SECTIONS.flatMap((section) =>
  section.settings.map((setting) => ({ ...setting, section })),
);
