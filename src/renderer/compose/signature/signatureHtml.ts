import DOMPurify from "dompurify";
import { escapeHtml } from "../../../common/escapeHtml";
import { decodeCharacterReferences } from "../../../common/html/readableText";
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
