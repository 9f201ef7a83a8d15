import type { HeaderMap } from "../../common/records/categories";
import type { AuthResults } from "../../common/records/messages";
import { isIp, registrableDomain } from "../domains";

/** Microsoft's servers leave their name out of the field. */
const UNNAMED_AUTHOR = "outlook.com";

const SPF = ["pass", "fail", "softfail", "neutral", "none"] as const;
const DKIM_DMARC = ["pass", "fail", "none"] as const;

/**
 * Reads Authentication-Results fields, one a line; the first that names a method decides it.
 * Anyone can write such a field, so with the Received fields at hand a "pass" counts only from the
 * server that took the mail in. A failure always counts.
 */
export function parseAuthResults(fields: string, received = ""): AuthResults {
  const receiver = receivingDomain(received);
  const results = fields.toLowerCase().split("\n");
  const read = <Word extends string>(method: string, words: readonly Word[]): Word | "unknown" => {
    const pattern = new RegExp(`\\b${method}=([a-z]+)`);
    for (const field of results) {
      const found = pattern.exec(field)?.[1];
      if (!found) continue;
      const word = words.find((one) => one === found) ?? "unknown";
      return word === "pass" && receiver && authorOf(field) !== receiver ? "unknown" : word;
    }
    return "unknown";
  };
  return { spf: read("spf", SPF), dkim: read("dkim", DKIM_DMARC), dmarc: read("dmarc", DKIM_DMARC) };
}

/** The results that a header map holds; null when it has none. */
export function parseAuthHeader(headers: HeaderMap | null | undefined): AuthResults | null {
  const fields = headers?.["authentication-results"];
  return fields ? parseAuthResults(fields, headers?.received) : null;
}

function authorOf(field: string): string {
  const name = /^\s*([^\s;]+)/.exec(field)?.[1] ?? "";
  return registrableDomain(name.includes("=") ? UNNAMED_AUTHOR : name);
}

/** The domain of the topmost server that names itself; inner hops give bare names and numbers. */
function receivingDomain(received: string): string | undefined {
  for (const field of received.toLowerCase().split("\n")) {
    const host = /\bby\s+([^\s;()]+)/.exec(field.replace(/\([^()]*\)/g, " "))?.[1];
    if (host?.includes(".") && !isIp(host)) return registrableDomain(host);
  }
  return undefined;
}
