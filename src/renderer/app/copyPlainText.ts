/** What is copied from the program's own screens is plain text: a letter would show their fonts and colours. */
export function copyPlainText(): void {
  addEventListener("copy", (event) => {
    if (!(event.target as Element).closest(".selectable")) return;
    event.clipboardData!.setData("text/plain", String(getSelection()));
    event.preventDefault();
  });
}
