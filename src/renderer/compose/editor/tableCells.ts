import { TableCell, TableHeader } from "@tiptap/extension-table";

/**
 * Mail of others places its text by tables without lines, and quoting it must not draw them. Tables made here have
 * columns with a width of their own, which tells them apart.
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

export const Cell = TableCell.extend({
  addAttributes() {
    return { ...this.parent?.(), unlined };
  },
});

export const HeaderCell = TableHeader.extend({
  addAttributes() {
    return { ...this.parent?.(), unlined };
  },
});
