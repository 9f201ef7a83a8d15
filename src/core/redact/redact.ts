import { redactCredentialsLine } from "./credentials";
import { createExactReplacer, type Replacer } from "./exactValues";
import { hideFolderFields, hidePersonalFields, hideSecretFields, isStandardFolderName } from "./fields";
import { hideHosts, hideUrls } from "./hideHosts";
import { shortHash } from "./shortHash";

/** Exact values of this installation that no log or report may show. */
export interface RedactionContext {
  /** Passwords and tokens, and the addresses and servers of the user's accounts. */
  secrets?: readonly string[];
  /** The names of the user's accounts and identities. */
  names?: readonly string[];
  folders?: readonly string[];
  homeDir?: string;
}

const LINE_MAX = 2000;
const CUT = " …(cut)";

const INVISIBLE =
  /[\u0000-\u0008\u000b-\u001f\u007f\u00ad\u180e\u200b-\u200f\u2028-\u202e\u2060-\u2064\u2066-\u2069\ufeff]/g;

const HEADER_FIELD =
  /((?:^|[\s|[(>*#,;])(?:from|to|cc|bcc|reply-to|sender|subject|delivered-to|return-path|x-original-to|disposition-notification-to|content-disposition|thread-topic|references|in-reply-to)\s*:)(?!\/\/)(.*)$/i;

const OAUTH_FIELD =
  /((?:(["'])\b(?:code|state|nonce)\2|\b(?:code|state|nonce))\s*[:=]\s*)("[^"]{16,}"|'[^']{16,}'|"[^"]*\/[^"]*"|'[^']*\/[^']*'|[^\s,;&}\]"']{16,})/gi;

const BRACKETED_ID = /<[ \t]*([^\s<>@]{1,200}@[^\s<>@]{1,200})[ \t]*>/g;
const KEYED_ID =
  /(\b(?:message-id|message_id|messageid|in-reply-to|references)["']?\s*[:=]\s*["']?)([^\s"'<>,;]*@[^\s"'<>,;]*)/gi;

function looksMachineMade(id: string): boolean {
  const local = id.slice(0, id.indexOf("@"));
  return (
    local.length >= 16 ||
    (local.match(/\d/g)?.length ?? 0) >= 3 ||
    local.includes("$") ||
    /^[0-9a-f.-]{8,}$/i.test(local)
  );
}

const KNOWN_TOKEN = new RegExp(
  String.raw`\b(?:${[
    "sk-(?:ant-)?[A-Za-z0-9_-]{8,}",
    "gh[pousr]_[A-Za-z0-9]{16,}",
    "github_pat_[A-Za-z0-9_]{16,}",
    "xox[a-z]-[A-Za-z0-9-]{8,}",
    "xapp-[A-Za-z0-9-]{8,}",
    "AIza[A-Za-z0-9_-]{20,}",
    String.raw`ya29\.[A-Za-z0-9._-]{10,}`,
    "1//[A-Za-z0-9_-]{20,}",
    "(?:sk|rk|pk)_(?:live|test)_[A-Za-z0-9]{10,}",
    "(?:AKIA|ASIA)[A-Z0-9]{12,}",
    "npm_[A-Za-z0-9]{20,}",
    "gsk_[A-Za-z0-9]{20,}",
  ].join("|")})`,
  "g",
);

const PRIVATE_FOLDERS = [
  String.raw`<path>(?:[\\/]|%2F)`,
  String.raw`(?:\\\\\?\\|file:\/{2,3})?[a-z]:[\\/]+(?:Users|Documents and Settings)[\\/]`,
  "%(?:USERPROFILE|APPDATA|LOCALAPPDATA|HOMEPATH|TEMP|TMP)%",
  String.raw`(?:file:\/{2,3})?(?<![\w.-])\/(?:Users|home|media|mnt|run\/media)\/`,
  String.raw`(?<![\w.-])~[\\/]`,
];

/** File names hold spaces and quotation marks, so a path is taken to run to the end of its line. */
const PRIVATE_PATH = new RegExp(`(?:${PRIVATE_FOLDERS.join("|")}).*?(?= ⏎ |$)`, "gi");

const AT = String.raw`(?:[@\uff20\ufe6b]|%40|&#0*64;|&#x0*40;|&commat;|\s?\[at\]\s?|\s?\(at\)\s?)`;
const ADDRESS = new RegExp(
  String.raw`(?<![\p{L}\p{M}\p{N}._%+'!#$&*/=?^\x60{|}~-])[\p{L}\p{M}\p{N}._%+'!#$&*/=?^\x60{|}~-]{1,256}?${AT}[\p{L}\p{M}\p{N}-]+(?:(?:\.|\s\[dot\]\s|\(dot\))[\p{L}\p{M}\p{N}-]+)+`,
  "giu",
);
/** Only match at a true word boundary: otherwise "A-B-C…" could be split in exponentially many ways. */
const NAME_BEFORE_ADDRESS =
  /(?:(?:"[^"\r\n]*"|(?<![\p{L}\p{M}.'’-])(?:'[^'\r\n]*'|[\p{Lu}\p{Lo}][\p{L}\p{M}.'’-]*))[ \t]*)+(?=<email>)/gu;

const IPV4 =
  /(?<![\d.])(?:(?:25[0-5]|2[0-4]\d|1\d\d|[1-9]?\d)\.){3}(?:25[0-5]|2[0-4]\d|1\d\d|[1-9]?\d)(?!\d|\.\d)/g;
const GROUP = "[0-9a-f]{1,4}";
const IPV6 = new RegExp(
  String.raw`(?<![\w:.])(?:(?:${GROUP}(?::${GROUP}){0,6})?::(?:${GROUP}(?::${GROUP}){0,6})?|${GROUP}(?::${GROUP}){4,7})(?:%[\w.-]+)?(?![\w:])`,
  "gi",
);

const EXTENSIONS =
  "pdf|docx?|xlsx?|pptx?|odt|ods|odp|rtf|txt|csv|zip|rar|7z|gz|tar|jpe?g|png|gif|webp|heic|bmp|tiff?|svg|mp3|mp4|mov|avi|wav|m4a|eml|msg|ics|vcf|p7m|p7s|asc|pgp|key|pem|pfx|p12|html?";
const FILE = new RegExp(
  String.raw`(?<![\w./\\<-])(?:[\p{L}\p{M}\p{N}_().,'&+-]{1,255} ){0,3}[\p{L}\p{M}\p{N}_().,'&+-]{0,255}[\p{L}\p{M}\p{N}_()-]\.(?:${EXTENSIONS})(?!\w)`,
  "giu",
);

const OPAQUE = /(?<![A-Za-z0-9+_=-])[A-Za-z0-9+_-]{32,}={0,2}(?![A-Za-z0-9+_=-])/g;
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/;
const PADDED_BASE64 = /(?<![A-Za-z0-9+/])[A-Za-z0-9+/]{20,}={1,2}(?![A-Za-z0-9+/=])/g;

/** Hides everything in a line that can be recognised as private by its form. */
function hidePatterns(line: string): string {
  let text = line.replace(PRIVATE_PATH, "<path>");
  text = text.replace(HEADER_FIELD, (_, head: string, rest: string) =>
    rest.trim() ? `${head} <removed>` : head,
  );
  text = text.replace(OAUTH_FIELD, "$1<removed>");
  text = text.replace(BRACKETED_ID, (found, id: string) =>
    looksMachineMade(id) ? `<mid:${shortHash(id.toLowerCase())}>` : found,
  );
  text = text.replace(
    KEYED_ID,
    (_, head: string, id: string) => `${head}<mid:${shortHash(id.toLowerCase())}>`,
  );
  text = hideSecretFields(hideUrls(text));
  text = text.replace(/\b(Bearer|Basic|Digest|Token)\s+[A-Za-z0-9._~+/=-]{6,}/g, "$1 <removed>");
  text = text.replace(/\beyJ[\w-]{5,}\.[\w-]{5,}\.[\w-]*/g, "<removed>").replace(KNOWN_TOKEN, "<removed>");
  text = text.replace(/=\?[^?\s]{1,40}\?[BQ]\?[^?\s]*\?=/gi, "<removed>");
  text = text.replace(/(\b(?:file)?name\*?\s*=\s*)("(?:[^"\\]|\\.)*"|[^\s;]+)/gi, "$1<removed>");
  text = hidePersonalFields(hideFolderFields(text));
  text = text.replace(ADDRESS, "<email>").replace(/<\s*<email>\s*>/g, "<email>");
  return text.replace(/<email>[ \t]*\([^()\r\n]{1,80}\)/g, "<email>").replace(NAME_BEFORE_ADDRESS, "");
}

function hideNetworkAndFiles(line: string): string {
  const text = hideHosts(
    line.replace(IPV4, "<ip>").replace(IPV6, (found) => (/[0-9a-f]/i.test(found) ? "<ip>" : found)),
  );
  return text
    .replace(FILE, "<file>")
    .replace(OPAQUE, (run) => (/\d/.test(run) && /[a-z]/i.test(run) && !UUID.test(run) ? "<removed>" : run))
    .replace(PADDED_BASE64, "<removed>");
}

interface ExactReplacers {
  hideSecrets: Replacer;
  hideHomeDir: Replacer;
  hideNames: Replacer;
  hideFolders: Replacer;
}

/** Building the patterns of a context costs far more than using them. */
const replacersByContext = new WeakMap<RedactionContext, ExactReplacers>();

function replacersFor(context: RedactionContext): ExactReplacers {
  const cached = replacersByContext.get(context);
  if (cached) return cached;
  const replacers: ExactReplacers = {
    hideSecrets: createExactReplacer(context.secrets ?? [], "<removed>", 3),
    hideHomeDir: createExactReplacer([context.homeDir ?? ""], "<path>", 4),
    hideNames: createExactReplacer(context.names ?? [], "<name>", 2),
    hideFolders: createExactReplacer(
      (context.folders ?? []).filter((name) => !isStandardFolderName(name)),
      "<folder>",
      2,
    ),
  };
  replacersByContext.set(context, replacers);
  return replacers;
}

function redactCore(line: string, exact: ExactReplacers): string {
  const text = exact.hideHomeDir(exact.hideSecrets(line.replace(INVISIBLE, "")));
  const credentialsLine = redactCredentialsLine(text);
  if (credentialsLine !== null) return credentialsLine;
  return hideNetworkAndFiles(exact.hideFolders(exact.hideNames(hidePatterns(text))));
}

function redactLine(line: string, exact: ExactReplacers): string {
  if (line.length <= LINE_MAX || line.endsWith(CUT)) return redactCore(line, exact);
  return redactCore(line.slice(0, LINE_MAX).replace(/\S+$/, ""), exact) + CUT;
}

const NOTHING_KNOWN: RedactionContext = {};

/** Takes everything private out of a log line or a report. */
export function redact(text: string, context: RedactionContext = NOTHING_KNOWN): string {
  const exact = replacersFor(context);
  return text
    .split(/\r\n|\r|\n/)
    .map((line) => redactLine(line, exact))
    .join("\n");
}
