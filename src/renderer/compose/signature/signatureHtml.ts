import DOMPurify from "dompurify";
import { escapeHtml } from "../../../common/escapeHtml";
import { decodeCharacterReferences } from "../../../common/html/readableText";
import { headsQuote } from "../../../common/quotes/lines";
import type { SignatureLogo } from "../../../common/records/accounts";
import { itemMarker } from "../editor/numberedLists";

const FORBID_TAGS = "style script svg math form input button textarea select iframe object embed".split(" ");

export function sanitizeSignatureHtml(html: string): string {
  return DOMPurify.sanitize(html, {
    USE_PROFILES: { html: true },
    FORBID_TAGS,
    FORBID_ATTR: ["class", "id"],
    ALLOW_DATA_ATTR: false,
  });
}

/** Writes the number of each item of a numbered list into its text. */
function withListNumbers(html: string): string {
  if (!/<ol\b/i.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  for (const list of body.querySelectorAll("ol")) {
    for (const [at, item] of list.querySelectorAll(":scope > li").entries())
      item.prepend(itemMarker(list, at));
  }
  return body.innerHTML;
}

export function signatureHtmlToText(html: string): string {
  return (
    withListNumbers(html)
      .replace(/<(script|style)\b[\s\S]*?<\/\1\s*>/gi, "")
      .replace(/<\/p>(?=<\/li>)/gi, "")
      .replace(/<br\s*\/?>/gi, "\n")
      .replace(/<\/(?:p|div|tr|li|h[1-6]|table)\s*>/gi, "\n")
      .replace(/<\/td\s*>/gi, " ")
      .replace(/<[^>]*>/g, "")
      // The pattern picks the few references that are wanted here.
      .replace(/&(?:nbsp|amp|lt|gt|quot|#\d+);/g, decodeCharacterReferences)
      .split("\n")
      .map((line) => line.replace(/[ \t]+/g, " ").trim())
      .filter((line, i, lines) => line !== "" || (i > 0 && lines[i - 1] !== ""))
      .join("\n")
      .trim()
  );
}

const DEFAULT_LOGO_PX = 120;

/** A signature of free text with the writer's logo beside or around it. */
export function composeSignature(bodyHtml: string, logo?: SignatureLogo | null): string {
  const body = bodyHtml.trim();
  if (!logo?.dataUrl) return body;
  const width = Math.max(24, Math.min(600, Math.round(logo.width || DEFAULT_LOGO_PX)));
  const picture = `<img src="${escapeHtml(logo.dataUrl)}" alt="${escapeHtml(logo.alt || "logo")}" width="${width}" style="display:block;width:${width}px;max-width:100%;height:auto;border:0">`;
  if (logo.position === "top") return picture + (body && `<div style="margin-top:8px">${body}</div>`);
  if (logo.position === "bottom") return (body && `<div style="margin-bottom:8px">${body}</div>`) + picture;
  const [first, second] = logo.position === "right" ? [body, picture] : [picture, body];
  return (
    '<table role="presentation" cellpadding="0" cellspacing="0" border="0" style="border-collapse:collapse"><tr>' +
    `<td style="vertical-align:top;padding:0;padding-right:14px">${first}</td>` +
    `<td style="vertical-align:top;padding:0;">${second}</td></tr></table>`
  );
}

/** Adds a signature to a reply: below the user's own text and above the quoted mail. */
function addSignature(body: string, signature: string): string {
  const page = new DOMParser().parseFromString(body, "text/html").body;
  const heading = [...page.querySelectorAll(":scope > p")].find(
    (line) =>
      line.nextElementSibling?.localName === "blockquote" && headsQuote(line.firstChild?.textContent ?? ""),
  );
  if (!heading) return `${body}<br>${signature}`;
  const space = heading.previousElementSibling;
  const isEmpty = space?.localName === "p" && space.childNodes.length === 0;
  const rest = isEmpty && space.previousElementSibling ? space : heading;
  rest.insertAdjacentHTML("beforebegin", `<p></p>${signature}`);
  return page.innerHTML;
}

/** The empty line between a text and its signature, which is added and removed with the signature. */
const SPACE_ABOVE = /(?<=>)<p(?: [^>]*)?><\/p>$/;

/**
 * Replaces the last occurrence of one signature block with another, or adds the new one if there is none. `normalise`
 * converts HTML to the form that the body uses.
 */
export function swapSignature(
  body: string,
  previous: string,
  next: string,
  normalise: (html: string) => string,
): string {
  const previousBlock = previous.trim() && normalise(previous).trim();
  const at = previousBlock ? body.lastIndexOf(previousBlock) : -1;
  if (at < 0) return next.trim() ? addSignature(body, next) : body;
  const above = body.slice(0, at);
  return (
    (next.trim() ? above : above.replace(SPACE_ABOVE, "")) + next + body.slice(at + previousBlock.length)
  );
}
