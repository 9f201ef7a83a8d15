import type { BlockEntry } from "../../common/records/blocking";

const LINE_BREAK = "\r\n";

const isQuotable = (text: string): boolean => !/[\0-\x1f\x7f]/.test(text);

/** False for a forged address that would break the rule, or be expanded where the user's rules enable variables. */
export const fitsInRule = (pattern: string): boolean =>
  isQuotable(pattern) && !/\$\{|[\u2028\u2029\ufffd\p{Surrogate}]/u.test(pattern);

/** Quotes a string for Sieve scripts and the ManageSieve protocol. */
export function sieveString(text: string): string {
  if (!isQuotable(text)) throw new Error("sieve: control character in string");
  return `"${text.replace(/[\\"]/g, "\\$&")}"`;
}

function sieveList(texts: readonly string[]): string {
  const quoted = texts.map(sieveString);
  return quoted.length === 1 ? quoted[0]! : `[${quoted.join(", ")}]`;
}

type Entries = readonly Pick<BlockEntry, "pattern" | "kind">[];

const HEADER = [
  "# Blocked senders - written by Nuvelo Mail. Edit the list in Nuvelo Mail (Settings > Inbox & labels > Blocked senders);",
  "# changes made here are replaced.",
];

/** Keeps the rule's place in a script that has to stay, and keeps an `else` after it valid. */
const EMPTY_RULE = ["if false {", "  # Nobody is blocked.", "}"].join(LINE_BREAK);

const escapeWildcards = (text: string) => text.replace(/[*?\\]/g, "\\$&");

function buildRule(entries: Entries, trash: string, marksRead: boolean): string {
  const patterns = (kind: BlockEntry["kind"]) =>
    [...new Set(entries.filter((entry) => entry.kind === kind).map(({ pattern }) => pattern))].sort();
  const addresses = patterns("address");
  const domains = patterns("domain");
  // The server would read these characters as wildcards.
  const taggedAddresses = addresses
    .filter((address) => !/[*?\\]/.test(address))
    .map((a) => a.replace("@", "+*@"));
  const tests = [
    ['address :all :is "from"', addresses],
    ['address :all :matches "from"', taggedAddresses],
    ['address :domain :is "from"', domains],
    ['address :domain :matches "from"', domains.map((domain) => `*.${escapeWildcards(domain)}`)],
  ] as const;
  const used = tests.filter(([, texts]) => texts.length > 0);
  if (used.length === 0) return EMPTY_RULE;
  return [
    `if anyof (${used.map(([test, texts]) => `${test} ${sieveList(texts)}`).join(`,${LINE_BREAK}          `)}) {`,
    `  fileinto${marksRead ? ' :flags "\\\\Seen"' : ""} ${sieveString(trash)};`,
    "  stop;",
    "}",
  ].join(LINE_BREAK);
}

/** A script taken apart around our rule. The text before and after it may hold the user's own rules. */
export interface ScriptParts {
  before: string;
  after: string;
  /** The folder that the rule files into; null while nobody is blocked. */
  trash: string | null;
}

/** The parts of a script that holds only our own text. */
export function newScriptParts(marksRead: boolean): ScriptParts {
  const required = `require [${marksRead ? '"fileinto", "imap4flags"' : '"fileinto"'}];`;
  return { before: [required, ...HEADER, ""].join(LINE_BREAK), after: LINE_BREAK, trash: null };
}

/** Inserts a rule between the parts; the rule files mail from blocked senders into Trash. */
export function buildSieveScript({ before, after }: ScriptParts, entries: Entries, trash: string): string {
  return before + buildRule(entries, trash, /^require .*"imap4flags"/m.test(before)) + after;
}

const RULE =
  /^if anyof \(address .*(?:\r?\n {10}address .*)*\r?\n {2}fileinto (.*);\r?\n {2}stop;\r?\n\}|^if false \{\r?\n {2}# Nobody is blocked\.\r?\n\}/gm;

/** Finds our rule in a stored script; null when it is missing or has been edited. */
export function splitScript(script: string): ScriptParts | null {
  for (const { 0: rule, 1: action, index } of script.matchAll(RULE)) {
    const before = script.slice(0, index);
    const trash = action === undefined ? null : (stringsIn(action).at(-1) ?? "");
    if (before.includes(HEADER[0]!) && (trash === null || isAsWritten(rule, trash))) {
      return { before, after: script.slice(index + rule.length), trash };
    }
  }
  return null;
}

/** Builds the rule again from the senders that it names. An edited rule comes out differently. */
function isAsWritten(rule: string, trash: string): boolean {
  const listed = (kind: BlockEntry["kind"], test: string) =>
    stringsIn(new RegExp(`address ${test} :is "from" (.*)`).exec(rule)?.[1] ?? "").map((pattern) => ({
      kind,
      pattern,
    }));
  const entries = [...listed("address", ":all"), ...listed("domain", ":domain")];
  if (![trash, ...entries.map(({ pattern }) => pattern)].every(isQuotable)) return false;
  // Editors change line ends, and earlier versions did not escape wildcards.
  const plain = (text: string) => text.replace(/[\r\\]/g, "");
  return plain(rule) === plain(buildRule(entries, trash, rule.includes("  fileinto :flags ")));
}

function stringsIn(text: string): string[] {
  return [...text.matchAll(/"((?:\\.|[^"\\])*)"/g)].map(([, quoted = ""]) => quoted.replace(/\\(.)/g, "$1"));
}

/** Whether the script holds anything that this program did not write. */
export function hasUsersText({ before, after }: ScriptParts): boolean {
  const words = (text: string) => text.trim().replace(/\s+/g, " ");
  return ![true, false].some(
    (marksRead) => words(before + after) === words(newScriptParts(marksRead).before),
  );
}
