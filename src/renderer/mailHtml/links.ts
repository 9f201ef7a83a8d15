import { withoutInvisibleChars } from "../../common/html/withoutInvisibleChars";

/** Whether a link shows the address of one site and leads to another. */
export function isMisleadingLink(text: string, href: string): boolean {
  const shownUrl = firstWord(text);
  if (!/^https?:\/\//i.test(shownUrl)) return false;
  const shownHost = hostOf(shownUrl);
  const realHost = hostOf(href);
  return shownHost !== "" && realHost !== "" && shownHost !== realHost;
}

const firstWord = (text: string) => withoutInvisibleChars(text).trim().split(/\s/, 1)[0]!;

const URL_MAX = 300;

/**
 * Formats a URL for a warning: without a user name, which could be mistaken for the host, and with
 * look-alikes of Latin letters made visible.
 */
export function urlForWarning(address: string): string {
  const url = URL.parse(address);
  if (!url) return "";
  url.username = url.password = "";
  return url.href.length > URL_MAX ? `${url.href.slice(0, URL_MAX)}…` : url.href;
}

/** The same for a link's text. Only its first word is used, so that a mail can't add to the warning. */
export const linkTextForWarning = (text: string): string => urlForWarning(firstWord(text));

function hostOf(address: string): string {
  return URL.parse(address)?.hostname.replace(/^www\./, "") ?? "";
}

/** Whether a link may be opened outside the app. */
export const canOpenLink = (href: string): boolean => /^https?:/i.test(href);

/** Whether a link opens a new letter. Any other link in a mail does nothing. */
export const isMailtoLink = (href: string): boolean => /^mailto:/i.test(href);
