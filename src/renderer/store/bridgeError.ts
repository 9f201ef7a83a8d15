import type { MessageKey } from "../../common/i18n/english";
import { securityErrorText } from "../../common/i18n/securityError";
import { currentLocale, t } from "../i18n/t";

const PREFIX = /^Error invoking remote method '[^']*': (?:Error: )?/;

/** What the core said went wrong, without the words that the bridge puts before it. */
export function bridgeMessage(error: unknown): string {
  return (error instanceof Error ? error.message : String(error)).replace(PREFIX, "");
}

const LABEL_ERRORS: Record<string, MessageKey> = {
  "label-exists": "inbox.labelExists",
  "label-name-empty": "inbox.labelEmpty",
};

/** The same in the person's words. */
export function errorText(error: unknown): string {
  const message = bridgeMessage(error);
  const label = LABEL_ERRORS[message];
  return label ? t(label) : securityErrorText(currentLocale(), message);
}

/** The core refuses most requests while the app lock is engaged. */
export function isLockedError(error: unknown): boolean {
  return error instanceof Error && bridgeMessage(error) === "locked";
}
