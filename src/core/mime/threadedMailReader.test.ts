import { randomBytes } from "node:crypto";
import { join } from "node:path";
import MailComposer from "nodemailer/lib/mail-composer";
import { afterAll, beforeAll, expect, it } from "vitest";
import { buildThread, longestHold } from "../../../test/fixtures/builtThread";
import { joinInTurns } from "../turns";
import { threadedMailReader } from "./threadedMailReader";

let thread: Awaited<ReturnType<typeof buildThread>>;

beforeAll(async () => {
  thread = await buildThread(join(import.meta.dirname, "mailReaderThread.ts"));
});

afterAll(() => thread.remove());

it("reads a large message with very many parts without blocking this thread", async () => {
  const photo = randomBytes(10_000_000);
  const html = "<p>Words of a <b>long</b> newsletter</p>".repeat(50_000);
  const notes = Array.from({ length: 1500 }, (_, n) => ({ filename: `${n}.txt`, content: `note ${n}` }));
  const attachments = [{ filename: "photo.jpg", content: photo }, ...notes];
  const raw = await new MailComposer({ subject: "Long", html, attachments }).compile().build();
  const shared = await joinInTurns([raw.subarray(0, 1000), raw.subarray(1000)]);

  const readMail = threadedMailReader(thread.script);
  await readMail(Buffer.from("Subject: first\r\n\r\nHi"), "m");
  const { result, share } = await longestHold(() => readMail(shared, "m"));
  expect(result).toMatchObject({ subject: "Long", html, snippet: expect.stringMatching(/^Words of a long/) });
  expect(result.attachments).toHaveLength(1501);
  expect(photo.equals(result.attachments[0]!.content)).toBe(true);
  expect(share).toBeLessThan(1 / 3);
});
