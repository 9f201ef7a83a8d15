import { nextTurn } from "../turns";
import type { Row } from "./rows";

/**
 * Reads a long result page by page, with a pause after each. `read` returns the next `size` rows after `last`,
 * which is undefined for the first page.
 */
export async function* readPages(
  size: number,
  read: (last: Row | undefined) => Row[],
): AsyncGenerator<Row[], void> {
  for (let last: Row | undefined; ; await nextTurn()) {
    const rows = read(last);
    yield rows;
    if (rows.length < size) return;
    last = rows.at(-1);
  }
}
