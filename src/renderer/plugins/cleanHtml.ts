import DOMPurify, { type Config } from "dompurify";
import { hasSafeScheme, isAllowedHost } from "../../common/plugins/domains";
import { limitNesting } from "../mailHtml/nesting";

const CLEANING: Config = {
  USE_PROFILES: { html: true },
  FORBID_TAGS: ["style", "template"],
  FORBID_ATTR: ["srcset", "background", "poster"],
  // The editor trusts some data attributes, such as the one that marks the user's signature.
  ALLOW_DATA_ATTR: false,
  RETURN_DOM: true,
};

/** CSS has many ways to write a URL, but each needs an escape or a function other than these. */
const MAY_CONTAIN_URL = /\\|(?<!\b(?:rgba?|hsla?|calc))\(/i;

/**
 * Cleans HTML that a plug-in puts into a letter. The result runs nothing, and loads nothing but pictures from the
 * plug-in's own domains: any other address could carry mail text out without a click.
 */
export function cleanHtml(html: string, allowedDomains: readonly string[]): string {
  const body = DOMPurify.sanitize(limitNesting(html), CLEANING) as unknown as HTMLElement;
  for (const element of body.querySelectorAll("[src]")) {
    const source = allowedSource(element.getAttribute("src")!, allowedDomains);
    if (source) element.setAttribute("src", source);
    else element.remove();
  }
  for (const element of body.querySelectorAll("[style]")) {
    const declarations = element.getAttribute("style")!.split(";");
    element.setAttribute("style", declarations.filter((text) => !MAY_CONTAIN_URL.test(text)).join(";"));
  }
  return body.innerHTML;
}

function allowedSource(source: string, allowedDomains: readonly string[]): string | null {
  if (!URL.canParse(source)) return null;
  const url = new URL(source);
  const isEmbedded = url.protocol === "data:" || url.protocol === "cid:";
  return isEmbedded || (hasSafeScheme(url) && isAllowedHost(url.hostname, allowedDomains)) ? url.href : null;
}
