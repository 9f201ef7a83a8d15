import type { LucideIcon } from "lucide-react";
import type { ComponentType } from "react";
import type { MessageKey } from "../../common/i18n/english";
import type { SettingsSection } from "../store/settingsSections";
import type { ViewState } from "../store/state";

/** A setting that the search finds. The element that shows it carries `data-setting` with this `id`. */
export interface SearchableSetting {
  id: string;
  label: MessageKey;
  hint?: MessageKey;
  /** Other texts that users may search for. */
  keywords?: readonly MessageKey[];
  /** The setting exists only while this feature is on. */
  feature?: keyof ViewState["features"];
}

/** One page of the settings. Its title is the text `settings.nav.` followed by its id. */
export interface Section {
  id: SettingsSection;
  icon: LucideIcon;
  Page: ComponentType;
  settings: readonly SearchableSetting[];
  /** The page exists only while this feature is on. */
  feature?: keyof ViewState["features"];
}
