import { z } from "zod";
import { ATTACHMENT_TYPES, SEARCH_FOLDERS, type SearchSpec } from "../../common/records/ai";
import { DAY_MS } from "../../common/time";
import { looseText, readAnswer } from "./prompts/answers";

const words = (max: number) =>
  looseText.transform((text) =>
    /^null$/i.test(text.trim()) ? undefined : text.trim().slice(0, max) || undefined,
  );
const day = looseText.transform((text) => /^\d{4}-\d{2}-\d{2}$/.exec(text.trim())?.[0]);
const flag = z.boolean().optional().catch(undefined);
const oneOf = <const T extends readonly string[]>(values: T) =>
  looseText.transform(
    (text) => values.find((value) => value === text.trim().toLowerCase()) as T[number] | undefined,
  );

const Spec = z.object({
  terms: words(300),
  from: words(200),
  to: words(200),
  subject: words(200),
  after: day,
  before: day,
  hasAttachment: flag,
  attachmentType: oneOf(ATTACHMENT_TYPES),
  unread: flag,
  starred: flag,
  folder: oneOf(SEARCH_FOLDERS),
});

/** Parses a model's interpretation of a search; unknown conditions are dropped. */
export function parseSearchSpec(text: string): SearchSpec {
  const { attachmentType, ...read } = readAnswer(Spec, text);
  const spec = attachmentType ? { ...read, hasAttachment: true, attachmentType } : read;
  return Object.fromEntries(Object.entries(spec).filter(([, value]) => value !== undefined));
}

const ATTACHMENT_WORDS: Record<string, SearchSpec["attachmentType"]> = {
  pdf: "pdf",
  image: "image",
  photo: "image",
  document: "doc",
  spreadsheet: "xls",
  zip: "zip",
};
const FILLERS = /\b(?:emails?|mails?|messages?|about|regarding|the|an?|from|with|show|me|find|all)\b/gi;

const dateText = (time: number) => new Date(time).toISOString().slice(0, 10);

type Rule = [pattern: RegExp, spec: (word: string, today: Date) => SearchSpec];

const RULES: Rule[] = [
  [/\bfrom:?\s+([^\s,]+)/i, (from) => ({ from })],
  [/\bto:?\s+([^\s,]+)/i, (to) => ({ to })],
  [
    /\b(?:with|has)\s+(?:an?\s+)?(pdf|image|photo|document|spreadsheet|zip)s?\b(?:\s+attached\b)?/i,
    (word) => ({ hasAttachment: true, attachmentType: ATTACHMENT_WORDS[word.toLowerCase()] }),
  ],
  [/\b(?:with|has)\s+attachments?\b/i, () => ({ hasAttachment: true })],
  [/\bunread\b/i, () => ({ unread: true })],
  [/\b(?:starred|flagged)\b/i, () => ({ starred: true })],
  [/\blast quarter\b/i, (_, today) => lastQuarter(today)],
  [/\blast\s+(\d+)\s+days?\b/i, (days, today) => ({ after: daysBefore(today, Number(days)) })],
  [/\blast week\b/i, (_, today) => ({ after: daysBefore(today, 7) })],
  [/\blast month\b/i, (_, today) => ({ after: daysBefore(today, 30) })],
  [
    new RegExp(`\\bin\\s+(${SEARCH_FOLDERS.join("|")})\\b`, "i"),
    (folder) => ({ folder: folder.toLowerCase() as SearchSpec["folder"] }),
  ],
];

/** Parses a search by its words alone, for when no model is available. */
export function heuristicSearchSpec(query: string, today = new Date()): SearchSpec {
  const spec: SearchSpec = {};
  let rest = query.trim();
  for (const [pattern, conditions] of RULES) {
    const match = pattern.exec(rest);
    if (!match) continue;
    Object.assign(spec, conditions(match[1] ?? "", today));
    rest = `${rest.slice(0, match.index)} ${rest.slice(match.index + match[0].length)}`;
  }
  const terms = rest.replace(FILLERS, "").replace(/\s+/g, " ").trim();
  return terms ? { ...spec, terms } : spec;
}

/** Stops at 1970, so that a huge number of days still gives a valid date. */
function daysBefore(today: Date, days: number): string {
  return dateText(Math.max(today.getTime() - days * DAY_MS, 0));
}

function lastQuarter(today: Date): SearchSpec {
  const year = today.getUTCFullYear();
  const month = Math.floor(today.getUTCMonth() / 3) * 3;
  return { after: dateText(Date.UTC(year, month - 3)), before: dateText(Date.UTC(year, month)) };
}
