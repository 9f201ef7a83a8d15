import type { Identity, SignatureLogo } from "../../../common/records/accounts";

/**
 * The editor that a signature is open in, and its initial content: the form of the designer, a finished design that
 * is edited by hand (`html`), or free text with a logo (`custom`).
 */
export type SignatureEditorState =
  | { mode: "designer" }
  | { mode: "html"; html: string }
  | { mode: "custom"; body: string; logo: SignatureLogo | null };

export const BLANK_SIGNATURE: SignatureEditorState = { mode: "custom", body: "", logo: null };

/** Markup that the text editor would drop at the first keystroke. */
const HAS_LAYOUT = /<(?:table|img|div|font|center)\b|\sstyle=/i;

export function initialEditorState(identity: Identity): SignatureEditorState {
  const { signatureMode: mode, signatureHtml: html, signatureBody, signatureLogo } = identity;
  if (mode === "designer") return { mode };
  if (mode === "html") return { mode, html };
  const body = signatureBody ?? html ?? "";
  if (!html?.trim() && !body.trim()) return { mode: "designer" };
  const isHtmlOnly = signatureBody === undefined || signatureBody === null;
  if (isHtmlOnly && HAS_LAYOUT.test(html)) return { mode: "html", html };
  return { mode: "custom", body, logo: signatureLogo ?? null };
}
