import { securityErrorText } from "../../common/i18n/securityError";
import { currentLocale } from "../i18n/t";

const PREFIX = /^Error invoking remote method '[^']*': (?:Error: )?/;

/** What the core said went wrong, without the words that the bridge puts before it. */
export function bridgeMessage(error: unknown): string {
  return (error instanceof Error ? error.message : String(error)).replace(PREFIX, "");
}

/** The same in the person's words. */
export function errorText(error: unknown): string {
  return securityErrorText(currentLocale(), bridgeMessage(error));
}

/** The core refuses most requests while the app lock is engaged. */
export function isLockedError(error: unknown): boolean {
  return error instanceof Error && bridgeMessage(error) === "locked";
}
