import { randomBytes, randomUUID } from "node:crypto";

/** The domain to use for an address that has none. */
const PLACEHOLDER_DOMAIN = "nuvelo.local";

export const newId = (): string => randomUUID();

/**
 * Makes ids for records that are stored together. They share a prefix, so they are adjacent in the indexes
 * and the store writes a few pages instead of one per record.
 */
export function createSharedPrefixIdGenerator(): () => string {
  const start = newId().slice(0, 4);
  return () => start + newId().slice(4);
}

export const newTrackingToken = (): string => randomBytes(16).toString("base64url");

/** A Message-ID with its angle brackets. */
export const newMessageId = (domain?: string): string => `<${randomUUID()}@${domain || PLACEHOLDER_DOMAIN}>`;

/** The random id that is stored under `key`, or a new one if there is none of that form. */
export function ensureStoredId(
  store: { getKv: <T>(key: string, fallback: T) => T; setKv: (key: string, value: unknown) => void },
  key: string,
  form: RegExp,
  bytes: number,
): string {
  const stored = store.getKv<unknown>(key, null);
  if (typeof stored === "string" && form.test(stored)) return stored;
  const made = randomBytes(bytes).toString("base64url");
  store.setKv(key, made);
  return made;
}

/** The format of every stored time: these strings sort in chronological order. */
export const nowIso = (): string => new Date().toISOString();
