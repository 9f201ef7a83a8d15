import { classifyAccountError } from "../../common/accountErrors";
import { codeAndDetailOf } from "../../common/codedError";
import { errorText } from "../../common/errors";
import { failureText } from "../../common/i18n/failureText";
import { ERROR_TEXT } from "../i18n/errorTexts";
import { t } from "../i18n/t";

/** Describes an error, in the user's language if the core gave it a code. */
export const explainError = (error: unknown): string => failureText(t, error) ?? errorText(error);

/** The same for mail server requests, whose raw connection errors mean nothing to users. */
export function explainServerError(error: unknown, code = classifyAccountError(error)): string {
  const known = code === "unknown" ? undefined : ERROR_TEXT[code];
  return known ? t(known.title) : explainError(error);
}

/** The core refuses most requests while the app lock is engaged. */
export const isLockedError = (error: unknown): boolean => codeAndDetailOf(error)?.code === "locked";
