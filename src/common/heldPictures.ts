/** An embedded picture that a draft names by its address in the window's page. */
const NAMED = /(<img\b[^>]*?\ssrc=")(blob:[^"]+)/gi;

export function namedPictures(html: string): string[] {
  return [...html.matchAll(NAMED)].map(([, , address]) => address!);
}

/** The HTML with the pictures themselves in place of their addresses. */
export function embedPictures(html: string, dataUrlOf: (address: string) => string): string {
  return html.replace(NAMED, (_, start: string, address: string) => start + dataUrlOf(address));
}
