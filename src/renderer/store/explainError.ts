import { classifyAccountError } from "../../common/accountErrors";
import { errorText } from "../../common/errors";
import type { MessageKey } from "../../common/i18n/english";
import { securityErrorText } from "../../common/i18n/securityError";
import { t } from "../i18n/t";
import { ERROR_TEXT } from "../setup/errorTexts";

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

/** The same for what a mail server is asked: a line that is down says nothing that people understand. */
export function explainServerError(error: unknown, code = classifyAccountError(error)): string {
  const known = code === "unknown" ? undefined : ERROR_TEXT[code];
  return known ? t(known.title) : explainError(error);
}

/** The core refuses most requests while the app lock is engaged. */
export function isLockedError(error: unknown): boolean {
  return error instanceof Error && errorText(error) === "locked";
}
