import type { Locale } from "../../common/i18n/catalogue";
import type { MessageKey } from "../../common/i18n/english";
import { type PluginPermission, permissionLabel } from "../../common/plugins/permissions";
import type { LocalizedTexts } from "../../common/records/plugins";
import type { Translate } from "../i18n/useT";

export { nameOfPlugin } from "../../common/plugins/names";

interface PluginTexts {
  name: string;
  description?: string;
  localized?: LocalizedTexts;
}

export const descriptionOfPlugin = ({ description, localized }: PluginTexts, locale: Locale): string =>
  (locale === "th" && localized?.th?.description) || description || "";

export const permissionText = (t: Translate, permission: PluginPermission): string =>
  permissionLabel((key) => t(key as MessageKey), permission);
