/** Plain text as HTML that shows it as written, with its web addresses as links. */
export function textToHtml(text: string): string {
  const escaped = text.replace(/&/g, "&amp;").replace(/</g, "&lt;").replace(/>/g, "&gt;");
  const linked = escaped.replace(
    /https?:\/\/(?:(?!&[lg]t;)[^\s<"])+/g,
    (url) => `<a href="${url}">${url}</a>`,
  );
  return `<div style="white-space:pre-wrap;font-family:inherit">${linked}</div>`;
}
