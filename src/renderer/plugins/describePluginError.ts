/*
 * Turns a coded error into a translated sentence: the code and detail are taken out of the error,
 * a table picks the text by code, and a code without an entry, or an error without a code, gets a
 * generic text with the error's own message.
 */
import { codeAndDetailOf } from "../../common/codedError";
import { errorText } from "../../common/errors";
import type { MessageKey } from "../../common/i18n/english";
import { t } from "../i18n/t";

/** The texts by error code; the error's detail fills the named placeholder. */
const TEXTS: Record<string, [key: MessageKey, place?: string]> = {
  "invalid-package": ["plugins.err.invalid", "detail"],
  "untrusted-package": ["plugins.err.untrusted"],
  "app-too-old": ["plugins.err.appTooOld", "version"],
  revoked: ["plugins.err.revoked", "reason"],
  "developer-mode-off": ["plugins.err.developerMode"],
  "not-in-catalog": ["plugins.err.notInCatalog"],
  "download-failed": ["plugins.err.download"],
  "install-expired": ["plugins.err.expired"],
  "account-required": ["plugins.err.accountRequired"],
  "account-blocked": ["plugins.err.accountBlocked"],
};

/** Why a plug-in could not be installed or switched on, for the user. */
export function describePluginError(error: unknown): string {
  const { code = "", detail = "" } = codeAndDetailOf(error) ?? {};
  // These two details must be checked before the table, whose entry for the same code would
  // otherwise win.
  if (code === "untrusted-package" && detail.startsWith("not-signed")) return t("plugins.err.unsigned");
  if (code === "untrusted-package" && detail.startsWith("unknown-signer"))
    return t("plugins.err.unknownSigner");
  const known = TEXTS[code];
  if (!known) return t("plugins.err.generic", { detail: errorText(error) });
  const [key, parameter] = known;
  // The code "app-too-old" with the detail "2.1" fills the placeholder "version" with "2.1".
  return t(key, parameter ? { [parameter]: detail } : {});
}
