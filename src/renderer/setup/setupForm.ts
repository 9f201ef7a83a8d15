import { presetById } from "../../common/mailPresets";
import type { ServerSettings } from "../../common/records/accounts";
import type { AccountInput } from "../../common/records/requests";
import type { AccountErrorCode, AccountTestResult } from "../../common/records/sync";

/** The state of the setup wizard. */

type SetupStep = "choose" | "details" | "done";
/** The form stays editable during the server lookup; the other phases block it. */
export type SetupPhase = "detecting" | "testing" | "adding" | "oauth";

export interface SetupError {
  code: AccountErrorCode;
  /** The message from the server or the system. */
  detail: string | null;
  /** The server that failed the test. */
  stage: AccountTestResult["stage"];
}

export interface Servers {
  imap: ServerSettings;
  smtp: ServerSettings;
}

export interface SetupForm {
  step: SetupStep;
  presetId: string;
  email: string;
  name: string;
  password: string;
  servers: Servers;
  /** The domain that the servers were found for, or the address of the account that they belong to. */
  serversFor: string;
  /** The fields for the servers are shown. */
  serversOpen: boolean;
  serversEdited: boolean;
  serversGuessed: boolean;
  /** The preset of the address's provider, if the form switched to it automatically. */
  switchedTo: string | null;
  phase: SetupPhase | null;
  error: SetupError | null;
}

export const NO_SERVERS: Servers = {
  imap: { host: "", port: 993, secure: true },
  smtp: { host: "", port: 587, secure: false },
};

export const EMPTY_FORM: SetupForm = {
  step: "choose",
  presetId: "gmail",
  email: "",
  name: "",
  password: "",
  servers: NO_SERVERS,
  serversFor: "",
  serversOpen: false,
  serversEdited: false,
  serversGuessed: false,
  switchedTo: null,
  phase: null,
  error: null,
};

/** Whether the user has to wait before changing the form. */
export const isConnecting = ({ phase }: SetupForm) => phase !== null && phase !== "detecting";

/** Errors that are cleared when their field is edited. */
export const EMAIL_ERRORS = ["invalid-email", "duplicate"];
export const PASSWORD_ERRORS = ["auth", "password-required"];
/** Errors that lead to the server settings. */
export const SERVER_ERRORS = ["host", "refused", "tls", "host-required", "timeout"];

export const needsAppPassword = (presetId: string) => presetById(presetId).appPasswordUrl !== null;

/** Microsoft accepts no passwords from mail programs, not even app passwords. */
export function needsBrowserSignIn(presetId: string): boolean {
  const { oauth, appPasswordUrl } = presetById(presetId);
  return oauth !== null && appPasswordUrl === null;
}

/** The account for the core to test and add. */
export function toAccountInput({
  email,
  name,
  password,
  servers,
  presetId,
}: SetupForm): AccountInput & Servers {
  const address = email.trim();
  const trimmed = (server: ServerSettings) => ({ ...server, host: server.host.trim() });
  return {
    email: address,
    displayName: name.trim() || address,
    provider: "imap",
    // App passwords are displayed in groups separated by spaces.
    password: needsAppPassword(presetId) ? password.replace(/\s+/g, "") : password,
    imap: trimmed(servers.imap),
    smtp: trimmed(servers.smtp),
  };
}
