/** The browser lays out every place in a table's grid, even if all of them belong to one cell. */
const GRID_CELLS_MAX = 100_000;

/** Cells that span thousands of columns could keep the browser busy for minutes. Hardly any mail has so many. */
export function removeHeavyCellSpans(body: HTMLElement): void {
  const rows = body.querySelectorAll("tr").length;
  const spanning = body.querySelectorAll<HTMLElement>("[colspan], [rowspan], [span]");
  let gridCells = 0;
  for (const element of spanning) {
    const {
      colSpan = 1,
      rowSpan = 1,
      span = 1,
    } = element as Partial<HTMLTableCellElement & HTMLTableColElement>;
    // With 0, a cell spans all rows that follow.
    gridCells += colSpan * span * Math.min(rowSpan || rows, rows);
  }
  if (gridCells <= GRID_CELLS_MAX) return;
  for (const element of spanning) {
    for (const name of ["colspan", "rowspan", "span"]) element.removeAttribute(name);
  }
}
