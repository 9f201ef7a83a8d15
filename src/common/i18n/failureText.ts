import { codeAndDetailOf } from "../codedError";
import { errorText } from "../errors";
import type { Translate } from "./catalogue";
import type { MessageKey } from "./english";

/** The text for each error code. Those of mail servers and AI have tables of their own. */
const TEXTS: Record<string, MessageKey> = {
  "label-exists": "inbox.labelExists",
  "label-name-empty": "inbox.labelEmpty",
  "no-folder-of-role": "failed.noFolder",
  "folder-gone": "failed.folderGone",
  "message-gone": "failed.messageGone",
  "moved-elsewhere": "failed.movedElsewhere",
  "account-gone": "failed.accountGone",
  "file-gone": "failed.fileGone",
  "message-needs-connection": "failed.messageNotStored",
  "file-needs-connection": "failed.fileNotStored",
  "no-file-dialog": "failed.noFileDialog",
  "disk-full": "failed.diskFull",
  "mail-damaged": "failed.mailDamaged",
  "keyring-closed": "failed.keyringClosed",
  "bulk-running": "failed.bulkRunning",
  "bulk-outdated": "failed.bulkOutdated",

  "letter-on-its-way": "error.letter-on-its-way",
  // A draft that is only on this computer can't be starred, labelled or marked as read.
  "letter-unmarked": "error.letter-unmarked",
  "letter-stays": "error.letter-stays",
  "letter-changed-elsewhere": "send.changedElsewhere",
  "letter-account-gone": "error.letter-account-gone",
  "letter-file-unreadable": "error.letter-file-unreadable",
  "letter-file-folder": "error.letter-file-folder",

  "invite-outdated": "invite.outdated",
  "updates-unreachable": "security.updates.unreachable",

  "smime-no-identity": "security.err.smime-no-identity",
  "smime-missing-certificates": "security.err.smime-missing-certificates",
  "pgp-no-identity": "security.err.pgp-no-identity",
  "pgp-missing-keys": "security.err.pgp-missing-keys",
  "bad-passphrase": "security.err.bad-passphrase",
  "bad-password": "security.err.bad-password",
  "no-private-key": "security.err.no-private-key",
  "no-certificate": "security.err.no-certificate",
  "cert-email-mismatch": "security.err.cert-email-mismatch",
  "no-keys": "security.err.no-keys",
  "fingerprint-mismatch": "security.err.fingerprint-mismatch",
  locked: "security.err.locked",
  "pin-too-short": "security.err.pin-too-short",
  "pin-too-long": "security.err.pin-too-long",
  "pin-whitespace": "security.err.pin-whitespace",
  "pin-current-wrong": "security.err.pin-current-wrong",
};

/** Raw error messages of the database and the system, which any operation can produce. */
const WORDS: [RegExp, code: string][] = [
  [/database or disk is full|\bENOSPC\b/, "disk-full"],
  [/database disk image is malformed/, "mail-damaged"],
  // These two arrive as text: an account's last error and the state of an update are kept that way.
  [/^keyring-closed$/, "keyring-closed"],
  [/^updates-unreachable\b/, "updates-unreachable"],
];

/**
 * Null for an error without a known code. A detail that the text has no placeholder for is added in brackets.
 */
export function failureText(textOf: Translate, failure: unknown): string | null {
  const { code = "", detail } = codeAndDetailOf(failure) ?? {};
  const said = WORDS.find(([words]) => words.test(errorText(failure)))?.[1];
  const key = TEXTS[said ?? code];
  if (!key) return null;
  const named = detail && folderName(textOf, detail);
  const text = textOf(key, { detail: named });
  return named && !text.includes(named) ? `${text} (${named})` : text;
}

/** Turns a folder role into its name in the sidebar; any other detail is returned unchanged. */
function folderName(textOf: (key: MessageKey) => string, detail: string): string {
  const key = `folder.${detail}` as MessageKey;
  const name = textOf(key);
  return name === key ? detail : name;
}
