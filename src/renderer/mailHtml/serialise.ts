/**
 * The HTML of a cleaned body, whatever was done to it after the cleaning. The browser escapes all text and attributes
 * that it writes out, except the text of style sheets, where a rewritten rule could end the element and start markup.
 */
export function serialise(body: HTMLElement): string {
  for (const sheet of body.querySelectorAll("style")) {
    // Both spellings mean the same in CSS.
    sheet.textContent = sheet.textContent.replaceAll("</", "<\\/");
  }
  return body.innerHTML;
}
