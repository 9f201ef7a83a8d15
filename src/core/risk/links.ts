import { isSameOrSubdomain } from "../../common/addresses";
import { attrs, findTagEnd, parseHtml } from "../../common/html/parseHtml";
import { withoutInvisibleChars } from "../../common/html/withoutInvisibleChars";
import { REDIRECTORS } from "./hostLists";

/** Reads links without scanning any text twice, so that hostile markup costs no more than any other. */

const LINKS_MAX = 500;
const SHOWN_TEXT_MAX = 200;

interface Link {
  href: string;
  text: string;
}

const ANCHOR = /<a\b/gi;
/**
 * A link ends at its end tag or at the next link. Browsers do the same, which attackers can use to hide one.
 */
const ANCHOR_END = /<\/?a\b/gi;
const PLAIN_URL = /https?:\/\/[^\s<>"')\]]+/gi;

const REDIRECTING_LABEL = /^(?:clicks?|links?|email|e|trk|track|tracking|go|r|url[0-9]*|ablink|em)\./;

/** The links of the HTML, or of the text when there is none. */
export function extractLinks(html: string | null | undefined, text: string): Link[] {
  if (html) return anchorsOf(html);
  const links: Link[] = [];
  for (const [href] of text.matchAll(PLAIN_URL)) {
    links.push({ href, text: "" });
    if (links.length === LINKS_MAX) break;
  }
  return links;
}

function nextMatch(pattern: RegExp, text: string, from: number): RegExpExecArray | null {
  pattern.lastIndex = from;
  return pattern.exec(text);
}

function anchorsOf(html: string): Link[] {
  const links: Link[] = [];
  let at = 0;
  while (links.length < LINKS_MAX) {
    const anchor = nextMatch(ANCHOR, html, at);
    if (!anchor) break;
    const tagEnd = findTagEnd(html, anchor.index);
    if (tagEnd < 0) break;
    const contentStart = tagEnd + 1;
    const href = attrs(parseHtml(html.slice(anchor.index, contentStart)), 0).get("href");
    if (href === undefined) {
      at = contentStart;
      continue;
    }
    const contentEnd = nextMatch(ANCHOR_END, html, contentStart)?.index ?? html.length;
    links.push({
      href: decodeLinkEntities(href).trim(),
      text: decodeLinkEntities(withoutTags(html.slice(contentStart, contentEnd)))
        .replace(/\s+/g, " ")
        .trim(),
    });
    at = contentEnd;
  }
  return links;
}

function withoutTags(html: string): string {
  let text = "";
  let at = 0;
  for (;;) {
    const start = html.indexOf("<", at);
    const end = start < 0 ? -1 : html.indexOf(">", start);
    if (end < 0) return text + html.slice(at);
    text += html.slice(at, start);
    at = end + 1;
  }
}

const INVISIBLE_ENTITIES = /&(?:zwn?j|shy|ZeroWidthSpace|NoBreak|lrm|rlm);/g;

function decodeLinkEntities(text: string): string {
  return text
    .replaceAll("&amp;", "&")
    .replaceAll("&nbsp;", " ")
    .replace(/&#([0-9]+);/g, (_, code) => String.fromCharCode(Number(code) % 65_536))
    .replace(/&#x([0-9a-f]+);/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16) % 65_536))
    .replace(INVISIBLE_ENTITIES, "")
    .replace(/&[a-z]+;/g, " ");
}

/** A backslash ends the host like a slash, because browsers read it that way. */
const LINK_HOST = /^\s*(?:https?:)?\/\/(?:[^/\\?#\s:@]*(?::[^/\\?#\s@]*)?@)?(\[[^\]]*\]|[^/\\?#\s:]+)/i;

/** The lower-case host of an absolute web address. */
export function linkHost(href: string): string | null {
  return LINK_HOST.exec(href)?.[1]?.toLowerCase() ?? null;
}

/**
 * An address without "https://", with "www" or an ending that people know from addresses. Others are more often those of
 * shared files, such as "Report.pdf", "Photos.zip" or "index.js".
 */
const BARE_ADDRESS =
  /^www\.|^(?:[a-z0-9-]+\.)+(?:com|net|org|info|edu|gov|app|(?!gz|js|md|ts)[a-z]{2})(?:\/\S*)?$/i;

/** The host that a link's visible text names, when the text is nothing but an address. */
export function hostInText(text: string): string | null {
  const shown = withoutInvisibleChars(text).trim();
  if (!shown || shown.length > SHOWN_TEXT_MAX || /\s/.test(shown)) return null;
  if (/^https?:\/\//i.test(shown)) return linkHost(shown);
  return BARE_ADDRESS.test(shown) ? linkHost(`http://${shown}`) : null;
}

/** Whether links through a host may legitimately show another domain. */
export function isRedirector(host: string): boolean {
  const lower = host.toLowerCase();
  return REDIRECTING_LABEL.test(lower) || REDIRECTORS.some((domain) => isSameOrSubdomain(lower, domain));
}
