/** Escapes text for use between HTML or XML tags. */
export function escapeTextContent(text: string): string {
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}

/** The same, but also safe inside a quoted attribute. */
export function escapeHtml(text: string): string {
  return escapeTextContent(text).replaceAll('"', "&quot;").replaceAll("'", "&#39;");
}
