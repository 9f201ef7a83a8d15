import { errorText } from "../../common/errors";
import type { MessageKey } from "../../common/i18n/english";
import { securityErrorText } from "../../common/i18n/securityError";
import { t } from "../i18n/t";

const LABEL_ERRORS: Record<string, MessageKey> = {
  "label-exists": "inbox.labelExists",
  "label-name-empty": "inbox.labelEmpty",
};

/** What went wrong, in the person's language where the core gave only a code. */
export function explainError(error: unknown): string {
  const message = errorText(error);
  const label = LABEL_ERRORS[message];
  return label ? t(label) : securityErrorText(t, message);
}

/** The core refuses most requests while the app lock is engaged. */
export function isLockedError(error: unknown): boolean {
  return error instanceof Error && errorText(error) === "locked";
}
