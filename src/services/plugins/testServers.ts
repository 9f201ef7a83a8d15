import { readFileSync } from "node:fs";

/** Maps hosts to servers on this computer, from JSON or a JSON file. Invalid entries are dropped. */
export function parseTestServers(given: string): Record<string, string> {
  try {
    const text = given.trim().startsWith("{") ? given : readFileSync(given, "utf8");
    const servers = Object.entries(JSON.parse(text) as Record<string, unknown>);
    return Object.fromEntries(
      servers.filter(
        (entry): entry is [string, string] =>
          typeof entry[1] === "string" && /^http:\/\/127\.0\.0\.1:\d{2,5}\/?$/.test(entry[1]),
      ),
    );
  } catch {
    return {};
  }
}
