import { expect, it } from "vitest";
import { parseRfc822, readAtLeastHeader } from "./parse";

const multipart = (boundary: string) => [
  `Content-Type: multipart/mixed; boundary=${boundary}`,
  "",
  `--${boundary}`,
];
const letter = ["Content-Type: message/rfc822", "Content-Disposition: inline", ""];
const file = ["--top", "Content-Disposition: attachment", "", "a"];
const repeat = (count: number, lines: (n: number) => string[]) =>
  Array.from({ length: count }, (_, n) => lines(n)).flat();

/** A message that begins with a text; `parts` follow it. */
const read = (parts: string[]) =>
  parseRfc822(Buffer.from(["Subject: Hi", ...multipart("top"), "", "Hello", ...parts].join("\r\n")), "m");

it.each([
  ["multiparts inside each other", repeat(20_000, (n) => multipart(`b${n}`))],
  ["letters inside each other", repeat(20_000, () => letter)],
  ["both in turn", repeat(20_000, (n) => (n % 2 ? letter : multipart(`b${n}`)))],
  ["files side by side", repeat(90_000, () => file)],
  ["parts without a header", repeat(300_000, () => ["--top"])],
  ["parts with long headers", repeat(100, () => ["--top", ...Array<string>(15_000).fill("a:"), "", "a"])],
])("of a message with too many %s, the beginning is read", async (_, parts) => {
  const started = process.cpuUsage();
  expect(await read(["--top"].concat(parts))).toMatchObject({
    subject: "Hi",
    text: expect.stringMatching(/^Hello/),
    isPartial: true,
  });
  expect(process.cpuUsage(started).user / 1e6).toBeLessThan(15);
});

it("reads all of a message with many parts on many levels", async () => {
  const levels = repeat(45, (n) => [...multipart(`b${n}`), ...letter]);
  const mail = await read([...repeat(1900, () => file), "--top", ...levels, "", "The end"]);
  expect(mail).toMatchObject({ text: expect.stringMatching(/The end$/), isPartial: false });
  expect(mail.attachments).toHaveLength(1900);
});

it("reads what it can of a message with a huge header", async () => {
  const raw = Buffer.from(`Subject: Hi\r\n${`X-Long: ${"x".repeat(900)}\r\n`.repeat(2300)}\r\nHello`);
  const mail = await readAtLeastHeader(parseRfc822, raw, "m");
  expect(mail).toMatchObject({ subject: "Hi", text: null, isPartial: true });
});
