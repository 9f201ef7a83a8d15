/** A file dropped where nothing takes it must not open in place of the program. */
export function ignoreStrayDrops(): void {
  for (const name of ["dragover", "drop"]) {
    window.addEventListener(name, (event) => event.preventDefault());
  }
}
