/** A file dropped outside a drop target must not replace the page. */
export function ignoreStrayDrops(): void {
  for (const name of ["dragover", "drop"]) {
    window.addEventListener(name, (event) => event.preventDefault());
  }
}
