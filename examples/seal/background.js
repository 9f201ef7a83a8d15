const ALGORITHM = { name: "ECDSA", namedCurve: "P-256", hash: "SHA-256" };

/** @param {string} text */
function fromBase64(text) {
  const letters = atob(text);
  const bytes = new Uint8Array(letters.length);
  for (let at = 0; at < letters.length; at++) bytes[at] = letters.charCodeAt(at);
  return bytes;
}

/** Encodes in chunks, since a letter can be large. Each chunk is a multiple of three bytes. */
const PART = 3 * 8192;

/** @param {Uint8Array} bytes */
function toBase64(bytes) {
  let text = "";
  for (let at = 0; at < bytes.length; at += PART) {
    text += btoa(String.fromCharCode(...bytes.subarray(at, at + PART)));
  }
  return text;
}

/** The key is made once, and never leaves this computer. */
async function readKey() {
  const stored = await nuvelo.secrets.get("key");
  if (stored) return JSON.parse(stored);
  const { privateKey } = await crypto.subtle.generateKey(ALGORITHM, true, ["sign", "verify"]);
  const key = await crypto.subtle.exportKey("jwk", privateKey);
  await nuvelo.secrets.set("key", JSON.stringify(key));
  return key;
}

// Throwing here keeps the letter in Drafts: it never leaves without its seal.
nuvelo.events.onSendMime(async ({ raw }) => {
  const key = await crypto.subtle.importKey("jwk", await readKey(), ALGORITHM, false, ["sign"]);
  const message = fromBase64(raw);
  const seal = new Uint8Array(await crypto.subtle.sign(ALGORITHM, key, message));
  const header = new TextEncoder().encode(`X-Seal: ${toBase64(seal)}\r\n`);
  const sealed = new Uint8Array(header.length + message.length);
  sealed.set(header);
  sealed.set(message, header.length);
  return { raw: toBase64(sealed) };
});
