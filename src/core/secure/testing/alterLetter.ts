import * as asn1js from "asn1js";
import * as pkijs from "pkijs";
import { base64Lines } from "../protectedEntity";

/**
 * Changes an encrypted letter as somebody can who captured it and has no key, but knows how it begins. `insert` goes
 * behind the letter's first `keptBlocks` blocks, one piece for each block, with as many random bytes before each piece
 * and before the rest of the letter.
 */
export function alterLetter(
  der: Uint8Array,
  { start, keptBlocks, insert }: { start: string; keptBlocks: number; insert: string[] },
): Buffer {
  const info = pkijs.ContentInfo.fromBER(der);
  const enveloped = new pkijs.EnvelopedData({ schema: info.content });
  const { encryptedContentInfo: content } = enveloped;
  const { algorithmParams } = content.contentEncryptionAlgorithm;
  const iv = Buffer.from((algorithmParams as asn1js.OctetString).getValue());
  const size = iv.length;
  const sealed = Buffer.from(content.getEncryptedContent());
  const [first, kept] = [sealed.subarray(0, size), sealed.subarray(0, keptBlocks * size)];
  // Whatever comes before the first block is added to its text, bit by bit.
  const mask = (text: string) =>
    Buffer.from(text.padEnd(size).slice(0, size), "latin1").map(
      (byte, at) => byte ^ iv[at]! ^ start.charCodeAt(at),
    );
  const gadgets = insert.flatMap((text) => [mask(text), first]);
  const altered = Buffer.concat([kept, ...gadgets, kept.subarray(-size), sealed.subarray(kept.length)]);
  content.encryptedContent = new asn1js.OctetString({ valueHex: new Uint8Array(altered).buffer });
  const changed = new pkijs.ContentInfo({ contentType: info.contentType, content: enveloped.toSchema() });
  return Buffer.from(changed.toSchema().toBER());
}

export const sealedMail = (headers: string, der: Uint8Array): string =>
  [
    `${headers}Content-Type: application/pkcs7-mime; smime-type=enveloped-data; name=smime.p7m`,
    "Content-Transfer-Encoding: base64",
    "",
    base64Lines(der),
  ].join("\r\n");
