/** A plug-in's error text can contain anything, even mail content. This makes it safe for others to see. */

const TEXT_MAX = 160;
/** Some patterns are slow on long texts, and nothing beyond this length would be kept anyway. */
const READ_MAX = 2000;

const PRIVATE: [RegExp, string][] = [
  [/[\r\n\t]+/g, " "],
  [/[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g, "[email]"],
  [/\b(?:https?|wss?|ftp|imaps?|smtps?|mailto|file|nuvelo-plugin):[^\s"'<>)]*/gi, "[url]"],
  [/\b(?:[a-z0-9-]+\.)+(?:com|net|org|io|co|th|uk|de|app|dev|test|local|info|biz)\b/gi, "[host]"],
  [/\b\d{1,3}(?:\.\d{1,3}){3}\b/g, "[ip]"],
  [/(?:[a-z]:)?[/\\](?:[^\s/\\:*?"<>|]+[/\\])+[^\s/\\:*?"<>|]*/gi, "[path]"],
  [/"[^"]*"|\u201c[^\u201d]*\u201d|'[^\s'][^']*'/g, '"…"'],
  [/\b[\w-]{24,}\b/g, "[token]"],
  [/\d{5,}/g, "[n]"],
  [/\s{2,}/g, " "],
];

export function redactError(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error ?? "");
  let text = message.slice(0, READ_MAX);
  for (const [pattern, replacement] of PRIVATE) text = text.replace(pattern, replacement);
  text = text.trim();
  return text.length > TEXT_MAX ? `${text.slice(0, TEXT_MAX - 1)}…` : text;
}
