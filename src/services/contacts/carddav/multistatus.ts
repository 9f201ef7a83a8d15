/*
 * Turns the XML of a WebDAV multistatus reply into a flat list of resources and one sync token.
 * The text first becomes a tree, then the response elements found anywhere in it are converted in
 * batches. Each address is resolved against the base and reduced to a key, so that differently
 * written addresses can be compared.
 */
import { processInTurns } from "../../../core/turns";
import { findAll, findElement, parseXml, textOf, type XmlNode } from "./xml";

/** One resource in a multistatus response. */
export interface DavResponse {
  /** The whole address. */
  href: string;
  /** Identifies a resource, however its address is written. */
  key: string;
  status: number;
  props: XmlNode | null;
}

const READ_BATCH_MIN = 50;

/** Parses a multistatus response: its resources and the sync token beside them. */
export async function parseMultistatus(
  xml: string,
  base: string,
): Promise<{ responses: DavResponse[]; syncToken: string | null }> {
  const root = await parseXml(xml);
  const responses: DavResponse[] = [];
  await processInTurns(findAll(root, "response"), READ_BATCH_MIN, (part) => {
    for (const node of part) responses.push(toResponse(node, base));
  });
  const multistatus = root.children.find(({ name }) => name === "multistatus");
  const token = multistatus?.children.find(({ name }) => name === "sync-token");
  return { responses, syncToken: textOf(token) || null };
}

function toResponse(node: XmlNode, base: string): DavResponse {
  // Looks at direct children only, so the status inside a propstat isn't taken for that of the
  // whole resource.
  const own = (name: string) => node.children.find((child) => child.name === name);
  const parts = findAll(node, "propstat").map((part) => ({
    status: statusCode(textOf(findElement(part, "status"))),
    props: findElement(part, "prop") ?? null,
  }));
  const props = parts.findLast(({ status }) => status >= 200 && status < 300)?.props ?? null;
  const written = textOf(own("href"));
  const href = URL.canParse(written, base) ? new URL(written, base).href : written;
  const status = own("status");
  return {
    href,
    key: hrefKey(href),
    status: status ? statusCode(textOf(status)) : props ? 200 : (parts[0]?.status ?? 404),
    props,
  };
}

function statusCode(line: string): number {
  // The added space lets a line match that starts with its code: "HTTP/1.1 404 Not Found" and
  // "404" both give 404. Without a code the result is 0, which is outside the 2xx range.
  return Number(/\s(\d{3})\b/.exec(` ${line}`)?.[1] ?? 0);
}

/** The key of a resource is its decoded path. */
export function hrefKey(href: string): string {
  if (!URL.canParse(href, "http://dav.invalid")) return href;
  const { pathname } = new URL(href, "http://dav.invalid");
  try {
    return decodeURIComponent(pathname);
  } catch {
    // A stray percent sign makes decoding throw; the path then serves as key undecoded.
    return pathname;
  }
}
