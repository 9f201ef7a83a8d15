import { intlTag } from "../../common/i18n/translator";
import { currentLocale } from "../i18n/t";

const KB = 1024;
const MB = KB * KB;
const GB = MB * KB;

/** A count with the digit grouping of the page's language. */
export function formatNumber(n: number): string {
  return n.toLocaleString(intlTag(currentLocale()));
}

export function formatBytes(n: number): string {
  if (n < KB) return `${n} B`;
  if (n < MB) return `${Math.round(n / KB)} KB`;
  if (n < GB) return `${oneDecimal(n / MB)} MB`;
  return `${oneDecimal(n / GB)} GB`;
}

function oneDecimal(n: number): string {
  return (Math.round(n * 10) / 10).toFixed(1);
}
