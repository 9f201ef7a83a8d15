import { randomBytes, randomUUID } from "node:crypto";

/** Stands in for the domain of an address that has none. */
const PLACEHOLDER_DOMAIN = "nuvelo.local";

export const newId = (): string => randomUUID();

/**
 * Makes ids for records that are stored together. They begin alike, so they lie together in the indexes and the store
 * writes a few pages instead of one for each.
 */
export function neighbouringIds(): () => string {
  const start = newId().slice(0, 4);
  return () => start + newId().slice(4);
}

export const newTrackingToken = (): string => randomBytes(16).toString("base64url");

/** A Message-ID with its angle brackets. */
export const newMessageId = (domain?: string): string => `<${randomUUID()}@${domain || PLACEHOLDER_DOMAIN}>`;

/** The one form of every stored time: texts of it compare like the times themselves. */
export const nowIso = (): string => new Date().toISOString();
