const HEAD_BYTES = 65_536;

/** Records store identifiers without the angle brackets that they have in messages. */
export function withoutBrackets(id: string | null | undefined): string | null {
  return id?.trim().replace(/^</, "").replace(/>$/, "") || null;
}

/**
 * The identifiers in a header field. Some programs omit the brackets or the spaces between them, or write a sentence such
 * as "Your message of Monday <id>".
 */
export function messageIdsIn(field = ""): string[] {
  const bracketed = field.match(/<[^<>\s]+>/g)?.map((id) => id.slice(1, -1));
  if (bracketed) return bracketed;
  const words = field.split(/\s+/).filter((word) => word);
  return words.every((word) => word.includes("@")) ? words : [];
}

/** The Message-ID in a raw message's header, with its angle brackets. */
export function messageIdOf(message: Buffer): string | null {
  const head = message.toString("latin1", 0, HEAD_BYTES).split(/\r?\n\r?\n/, 1)[0] ?? "";
  return /^Message-ID:[ \t]*(<[^>\r\n]+>)/im.exec(head)?.[1] ?? null;
}
