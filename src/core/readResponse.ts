import { MB } from "../common/messageSize";
import { parse } from "./store/rows";

/** Larger than any legitimate answer, apart from files. */
const RESPONSE_BYTES_MAX = 16 * MB;

/** The server sent more than the limit allows. */
export class ResponseTooLarge extends Error {
  constructor() {
    super("The service sent too much");
  }
}

/**
 * Reads a server's answer, and throws if it is too large. Every read from the network has such a limit: a
 * server may send endlessly, and a few compressed bytes can expand to gigabytes.
 */
export async function readBytes(response: Response, limit = RESPONSE_BYTES_MAX): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop closes the connection.
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > limit) throw new ResponseTooLarge();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

export async function readText(response: Response, limit?: number): Promise<string> {
  return new TextDecoder().decode(await readBytes(response, limit));
}

/** Undefined for anything but JSON. */
export const readJson = async (response: Response): Promise<unknown> =>
  tryParseJson(await readText(response));

/** Undefined for anything but JSON. */
export const tryParseJson = (text: string) => parse<unknown>(text, undefined);
