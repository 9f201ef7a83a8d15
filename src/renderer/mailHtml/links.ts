import { withoutInvisible } from "../../common/html/withoutInvisible";

/** Whether a link shows the address of one site and leads to another. */
export function isMismatched(text: string, href: string): boolean {
  const seen = firstWord(text);
  if (!/^https?:\/\//i.test(seen)) return false;
  const shown = hostOf(seen);
  const real = hostOf(href);
  return shown !== "" && real !== "" && shown !== real;
}

const firstWord = (text: string) => withoutInvisible(text).trim().split(/\s/, 1)[0]!;

const LONGEST = 300;

/**
 * An address as a warning shows it: without a name in front of its host, which could pass for that, and with letters that
 * only look like Latin ones told apart.
 */
export function plainAddress(address: string): string {
  const url = URL.parse(address);
  if (!url) return "";
  url.username = url.password = "";
  return url.href.length > LONGEST ? `${url.href.slice(0, LONGEST)}…` : url.href;
}

/** The same for what a link shows, without all else that its mail could write into the warning. */
export const shownAddress = (text: string): string => plainAddress(firstWord(text));

function hostOf(address: string): string {
  return URL.parse(address)?.hostname.replace(/^www\./, "") ?? "";
}

/** Addresses that may leave the program; anything else in a mail leads nowhere. */
export function mayOpen(href: string): boolean {
  return /^(?:https?|mailto):/i.test(href);
}
