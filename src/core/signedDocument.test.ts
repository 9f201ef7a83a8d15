import { generateKeyPairSync, sign } from "node:crypto";
import { describe, expect, it } from "vitest";
import { canonicalJson, keyIdOfPublicKey, verifyDocument } from "./signedDocument";

const { publicKey, privateKey } = generateKeyPairSync("ed25519");
const pem = publicKey.export({ type: "spki", format: "pem" }).toString();

/** Signed over a text written by hand, so that the canonical form itself is tested. */
const BODY = { b: [1, { z: "é", a: null }], "10": "ten", "2": 0.1, a: true };
const CANONICAL = '{"10":"ten","2":0.1,"a":true,"b":[1,{"a":null,"z":"é"}]}';
const signature = sign(null, Buffer.from(CANONICAL), privateKey).toString("base64url");
const sig = { alg: "Ed25519", signature };

describe("signed documents", () => {
  it("verify whatever the order of their members", () => {
    const reordered = JSON.parse('{ "a":true, "2":1e-1, "10":"ten", "b":[1.0,{"a":null,"z":"\\u00e9"}] }');
    expect(verifyDocument({ sig, body: reordered, other: 1 }, pem)).toEqual({ ok: true, body: reordered });
  });

  const deep = JSON.parse("[".repeat(200_000) + "]".repeat(200_000));
  const otherKind = generateKeyPairSync("rsa", { modulusLength: 1024 }).publicKey;
  it.each([
    ["a changed value", { body: { ...BODY, a: false }, sig }, pem, "bad-signature"],
    ["no signature at all", { body: BODY }, pem, "malformed"],
    ["another algorithm", { body: BODY, sig: { ...sig, alg: "ed25519" } }, pem, "malformed"],
    ["no body", { sig }, pem, "malformed"],
    ["a body too deep to read", { body: deep, sig }, pem, "malformed"],
    ["an invalid key", { body: BODY, sig }, "key", "bad-key"],
    [
      "a key of another kind",
      { body: BODY, sig },
      otherKind.export({ type: "spki", format: "pem" }).toString(),
      "bad-key",
    ],
  ])("are refused with %s", (_, document, key, reason) => {
    expect(verifyDocument(document, key)).toEqual({ ok: false, reason });
  });

  it("escape only what must be escaped", () => {
    expect(canonicalJson('\u2028"\\\u0001\n\ud800')).toBe('"\u2028\\"\\\\\\u0001\\n\\ud800"');
  });

  it("identify a key by the start of its fingerprint", () => {
    expect(keyIdOfPublicKey(pem)).toMatch(/^[0-9a-f]{16}$/);
    expect(() => keyIdOfPublicKey("nothing")).toThrow();
  });
});
