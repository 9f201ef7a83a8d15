/*
 * Tests how raw messages are split, joined and decoded, with one character standing for one byte.
 * The cases concentrate on what would break a signature or leak a header: lost line ends, folded
 * or malformed fields, and boundaries that look alike. Each test builds its own input, and the two
 * constants at the top are only read.
 */
import { expect, it } from "vitest";
import {
  bytesToText,
  decodeEntityBody,
  joinMessage,
  splitHeadersAndBody,
  splitMessage,
  splitMultipart,
  topContentType,
} from "./entity";
import { buildMultipartSigned } from "./protectedEntity";

// Every byte value; CR and LF only occur together, as in all mail.
const everyByte = String.fromCharCode(...Array.from({ length: 256 }, (_, code) => code)).replace(
  /[\r\n]/g,
  "",
);
const signature = { body: "sig\r\n", contentType: "application/x", filename: "s", base64: false };

it("returns a signed part byte for byte", () => {
  // Ends in an empty line on purpose: just the line break after the entity belongs to the
  // delimiter, so both of its own must survive.
  const entity = `Content-Type: text/plain\r\n\r\n${everyByte}\r\n\r\n`;
  const message = buildMultipartSigned(
    "From: a@example.org\r\n",
    entity,
    signature,
    "sha-256",
    "application/x",
  );
  const boundary = topContentType(message).params.get("boundary")!;
  const parts = splitMultipart(splitHeadersAndBody(message).body, boundary);
  expect(parts[0]).toBe(entity);
  expect(parts).toHaveLength(2);
});

it("separates the outer headers from the protected ones", () => {
  const raw =
    "Subject: a\r\n long one\r\nMIME-Version:\r\n 1.0\r\ncontent-type: text/html;\r\n charset=x\r\nTo: b\r\n\r\nbody";
  // The folded MIME-Version disappears from both halves, since `joinMessage` writes its own.
  const { outerHeaders, entity } = splitMessage(raw);
  expect(outerHeaders).toBe("Subject: a\r\n long one\r\nTo: b\r\n");
  expect(entity).toBe("content-type: text/html;\r\n charset=x\r\n\r\nbody");
  expect(bytesToText(joinMessage(outerHeaders, entity))).toBe(
    `${outerHeaders}MIME-Version: 1.0\r\n${entity}`,
  );
  // A field of the message itself would be repeated in the answer, unencrypted.
  const wrapped = joinMessage(outerHeaders, `References: <secret>\r\n MIME-Version: 1\r\n${entity}`);
  expect(bytesToText(wrapped)).toBe(`${outerHeaders}MIME-Version: 1.0\r\n${entity}`);
  // "Dear b," has no colon, so the whole text is body and its empty line doesn't end a header
  // block.
  expect(bytesToText(joinMessage("", "Dear b,\r\n\r\nhello"))).toMatch(/0\r\n\r\nDear b,\r\n\r\nhello$/);
  // Bare line feeds become CRLF, and a missing content type is filled in.
  expect(splitMessage("To: b\n\nbody").entity).toBe("Content-Type: text/plain; charset=utf-8\r\n\r\nbody");
});

it("keeps no outer header that another program could mistake for a signed one", () => {
  const smuggled = [
    "\x0bContent-Type",
    "\xa0Content-Type",
    "Content-Type ",
    "Content-Type\0",
    " Content-Type",
  ];
  const lines = smuggled.map((name) => `${name}: text/html\r\n`).join("");
  // The form feed must not count as folding, or the last field would become part of "To". The name
  // with a trailing blank is well formed and goes to the entity; the one with a leading blank
  // continues the malformed line before it and is dropped with that.
  const { outerHeaders } = splitMessage(`${lines}To: b\r\n\x0cContent-Type: text/html\r\n\r\nbody`);
  expect(outerHeaders).toBe("To: b\r\n");
});

// In the empty-part case the first part would start at 5, but the next delimiter already matches
// at 3, so the end is raised to 5 and the part is "". Without an end, the last line break stays in
// the part.
it.each([
  {
    what: "before and after the parts",
    body: "pre\r\n--b\r\none\r\n--b\r\ntwo\r\n--b--\r\npost",
    parts: ["one", "two"],
  },
  {
    what: "of an inner boundary that starts alike",
    body: "--b\r\n--bc\r\nx\r\n--bc--\r\n--b--",
    parts: ["--bc\r\nx\r\n--bc--"],
  },
  { what: "of an empty part", body: "--b\r\n--b\r\n\r\n--b--", parts: ["", ""] },
  { what: "without an end", body: "--b \r\none\r\n", parts: ["one\r\n"] },
  { what: "without any part", body: "text", parts: [] },
])("splits a body $what", ({ body, parts }) => {
  expect(splitMultipart(body, "b")).toEqual(parts);
});

// In quoted-printable, "=" at a line end joins the lines, lower-case hex is accepted, and "=GG"
// and a final "=" stay as they are. Base64 ignores blanks and line breaks, and the encoding's name
// may be in any case.
it.each([
  { encoding: "quoted-printable", body: "a=3D=\r\nb=GG=c3=A9=", bytes: "a=b=GG\xc3\xa9=" },
  { encoding: "Base64", body: "aG\r\nVs bG8*=", bytes: "hello" },
  { encoding: "8bit", body: "\xe9", bytes: "\xe9" },
])("decodes a body in $encoding", ({ encoding, body, bytes }) => {
  expect(bytesToText(decodeEntityBody(`Content-Transfer-Encoding: ${encoding}\r\n\r\n${body}`))).toBe(bytes);
});
