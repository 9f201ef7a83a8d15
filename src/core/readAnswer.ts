import { MB } from "../common/messageSize";

/** More than any honest answer holds, apart from files. */
const ANSWER_BYTES = 16 * MB;

/** The server sent more than anybody wants to hold. */
export class AnswerTooLarge extends Error {
  constructor() {
    super("The service sent too much");
  }
}

/**
 * What a server answers, and an error for too much of it. Nothing on the network is read without such a limit: a server
 * may send without end, and a few packed bytes can stand for gigabytes.
 */
export async function readBytes(response: Response, limit = ANSWER_BYTES): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop ends the connection.
  for await (const piece of response.body ?? []) {
    size += piece.length;
    if (size > limit) throw new AnswerTooLarge();
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}

export async function readText(response: Response, limit?: number): Promise<string> {
  return new TextDecoder().decode(await readBytes(response, limit));
}

/** Undefined for anything but JSON. */
export async function readJson(response: Response): Promise<unknown> {
  const text = await readText(response);
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
