import { TableCell, TableHeader } from "@tiptap/extension-table";

/**
 * Incoming mail uses borderless tables for layout, and quoting it must not add borders. Tables made here can
 * be recognised by their explicit column widths.
 */
function isUnlined(cell: HTMLElement): boolean {
  const { borderStyle } = cell.style;
  if (borderStyle === "none") return true;
  const table = cell.closest("table");
  const hasLines = borderStyle !== "" || Number(table?.getAttribute("border")) > 0;
  return (
    !hasLines && cell.closest("blockquote") !== null && !table?.querySelector(":scope > colgroup > [style]")
  );
}

const unlined = {
  default: false,
  parseHTML: isUnlined,
  renderHTML: (attributes: { unlined?: boolean }) => (attributes.unlined ? { style: "border: none" } : {}),
};

/** No real table has a cell that spans this many columns. It means "all columns", as do "100%" and 99. */
const WHOLE_WIDTH = 50;
const columnCounts = new WeakMap<HTMLTableElement, number>();

/** The number of columns in a table, counting only the cells with a realistic span. */
function countColumns(table: HTMLTableElement): number {
  const known = columnCounts.get(table);
  if (known) return known;
  const rows = Array.from(table.rows, ({ cells }) =>
    Array.from(cells, ({ colSpan }) => (colSpan < WHOLE_WIDTH ? colSpan : 0)).reduce((sum, n) => sum + n, 0),
  );
  const width = rows.reduce((most, row) => Math.max(most, row), 1);
  columnCounts.set(table, width);
  return width;
}

/** The editor creates every column that a cell spans, and one number in a mail could ask for a billion. */
const spans = {
  colspan: {
    default: 1,
    parseHTML(element: HTMLElement): number {
      const { colSpan } = element as HTMLTableCellElement;
      const table = element.closest("table");
      return colSpan < WHOLE_WIDTH ? colSpan : table ? countColumns(table) : 1;
    },
  },
  rowspan: {
    default: 1,
    parseHTML: (element: HTMLElement) => (element as HTMLTableCellElement).rowSpan || 1,
  },
};

export const Cell = TableCell.extend({
  addAttributes() {
    return { ...this.parent?.(), ...spans, unlined };
  },
});

export const HeaderCell = TableHeader.extend({
  addAttributes() {
    return { ...this.parent?.(), ...spans, unlined };
  },
});
