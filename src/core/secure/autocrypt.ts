export interface AutocryptHeader {
  addr: string;
  keyData: Uint8Array;
}

const KNOWN_ATTRIBUTES = ["addr", "prefer-encrypt", "keydata"];

/** The key that another mail program offers in the header of its mail, or null when the header breaks a rule. */
export function parseAutocrypt(value: string | null): AutocryptHeader | null {
  const attributes = new Map<string, string>();
  for (const piece of value?.split(";") ?? []) {
    const equals = piece.indexOf("=");
    const name = piece.slice(0, Math.max(equals, 0)).trim().toLowerCase();
    if (equals < 0 || name.startsWith("_")) continue;
    if (!KNOWN_ATTRIBUTES.includes(name)) return null;
    attributes.set(name, piece.slice(equals + 1).trim());
  }
  const addr = attributes.get("addr")?.toLowerCase();
  const keyData = Buffer.from(attributes.get("keydata")?.replace(/\s/g, "") ?? "", "base64");
  return addr && keyData.length > 0 ? { addr, keyData } : null;
}
