/** The browser lays out every place in a table's grid, even if all of them belong to one cell. */
const GRID_CELLS_MAX = 100_000;

/**
 * Removes all cell spans if together they cover so much that the browser could be busy for minutes. Hardly any real
 * mail comes near the limit.
 */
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
