import { codeAndDetailOf } from "../codedError";
import { errorText } from "../errors";
import type { Translate } from "./catalogue";
import type { MessageKey } from "./english";

/**
 * The texts of error codes. A text that is named after its code, such as "error.letter-stays" or "security.err.locked",
 * needs no line here. Errors of mail servers and AI have tables of their own.
 */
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
  "invite-outdated": "invite.outdated",
  "updates-unreachable": "security.updates.unreachable",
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
  const key = keyOf(textOf, said ?? code);
  if (!key) return null;
  const named = detail && folderName(textOf, detail);
  const text = textOf(key, { detail: named });
  return named && !text.includes(named) ? `${text} (${named})` : text;
}

/** A key without a text stands for itself. */
const hasText = (textOf: Translate, key: MessageKey) => textOf(key) !== key;

function keyOf(textOf: Translate, code: string): MessageKey | undefined {
  const namedAfterCode = [`error.${code}`, `security.err.${code}`] as MessageKey[];
  return TEXTS[code] ?? namedAfterCode.find((key) => hasText(textOf, key));
}

/** Turns a folder role into its name in the sidebar; any other detail is returned unchanged. */
function folderName(textOf: Translate, detail: string): string {
  const key = `folder.${detail}` as MessageKey;
  return hasText(textOf, key) ? textOf(key) : detail;
}
