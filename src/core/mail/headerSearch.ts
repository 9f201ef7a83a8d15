import type { EmailAddress } from "../../common/records/messages";
import { foldText } from "../contacts/fold";
import { readPages } from "../store/readPages";
import { parse, type Row, str } from "../store/rows";
import type { MailStore } from "./mailStore";
import { cleanWords, findableCondition } from "./search";

const PAGE_SIZE = 250;

/**
 * The ids of the mail whose subject, sender and recipients contain all words, newest first.
 *
 * The full-text index can't be used here: it takes longer the more texts contain a word, so the time alone would reveal
 * what the mail says. Instead, the headers are read in turns until enough mail is found.
 */
export async function searchHeaders(
  store: MailStore,
  query: string,
  { accountId, limit }: { accountId?: string; limit: number },
): Promise<string[]> {
  const words = [...new Set(foldText(cleanWords(query.split(/\s+/)).join(" ")).split(/\s+/))].filter(Boolean);
  if (words.length === 0) return [];
  const inAccount = accountId === undefined ? "" : "AND +m.account_id = @accountId";
  const page = store.stmt(
    `SELECT m.rowid, m.id, m.date, m.subject, m.from_json, m.to_json, m.cc_json FROM messages m
     WHERE ${findableCondition(store)} ${inAccount}
       AND m.date <= @date AND (m.date < @date OR m.rowid > @rowid)
     ORDER BY m.date DESC, m.rowid LIMIT ${PAGE_SIZE}`,
  );
  const pages = readPages(PAGE_SIZE, (last) => {
    const { date = "\uffff", rowid = 0 } = last ?? {};
    return page.all({ date, rowid, ...(accountId !== undefined && { accountId }) });
  });
  const found: string[] = [];
  for await (const rows of pages) {
    for (const row of rows) {
      const headers = foldText(headersOf(row));
      if (words.every((word) => headers.includes(word)) && found.push(str(row.id)) === limit) return found;
    }
  }
  return found;
}

function headersOf(row: Row): string {
  const people = [row.from_json, row.to_json, row.cc_json].flatMap((column) =>
    parse<EmailAddress | EmailAddress[] | null>(column, null),
  );
  return [str(row.subject), ...people.map((person) => `${person?.name} ${person?.email}`)].join("\n");
}
