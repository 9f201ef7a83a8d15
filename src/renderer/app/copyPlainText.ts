/** What is copied from the program's own screens is plain text: a letter would show their fonts and colours. */
export function copyPlainText(): void {
  addEventListener("copy", (event) => {
    const text = (event.target as Element).closest(".selectable") && String(getSelection()).trim();
    if (!text) return;
    event.clipboardData!.setData("text/plain", text);
    event.preventDefault();
  });
}
