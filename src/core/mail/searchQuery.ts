import { type InboxCategory, isInboxCategory } from "../../common/records/categories";

interface ParsedSearchQuery {
  /** The remaining text, for the full-text search. */
  text: string;
  labels: string[];
  categories: InboxCategory[];
}

const OPERATOR = /(?<!\S)(label|category):(?:"([^"]*)"|(\S+))/gi;

/** Takes `label:` and `category:` out of a search text. */
export function parseSearchQuery(query: string): ParsedSearchQuery {
  const labels: string[] = [];
  const categories: InboxCategory[] = [];
  const rest = query.replace(OPERATOR, (_, operator: string, quoted?: string, bare?: string) => {
    const value = (quoted ?? bare ?? "").trim();
    if (!value) return " ";
    if (operator.toLowerCase() === "label") {
      labels.push(value);
      return " ";
    }
    const category = value.toLowerCase() === "personal" ? "primary" : value.toLowerCase();
    if (!isInboxCategory(category)) return ` ${operator}:${value} `;
    categories.push(category);
    return " ";
  });
  return { text: rest.replace(/\s+/g, " ").trim(), labels, categories };
}
