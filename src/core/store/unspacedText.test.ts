import { describe, expect, test } from "vitest";
import { cpuTime } from "../../../test/fixtures/cpuTime";
import { aMailStore } from "../../../test/fixtures/mailStore";
import { anEnvelope } from "../../../test/fixtures/records";

const SENTENCES = {
  parking: "ไม่ทราบว่าแถวนั้นหาที่จอดรถได้ไหมครับ",
  meeting: "การประชุมคณะกรรมการเลื่อนไปวันพรุ่งนี้ เขารู้ถึงเรื่องนี้แล้วสามารถแจ้งได้",
  quote: "来週の会議についてお見積書を添付いたします。PDFファイルをご確認ください。",
  invoice: "我们明天开会讨论发票和报价单",
};

describe("words of languages without spaces", () => {
  const { db, folders } = aMailStore();
  const mails = Object.entries(SENTENCES).map(([subject, text], n) => ({
    text,
    envelope: anEnvelope(folders.inbox, n + 1, {
      subject,
      from: { name: "株式会社山田商事", email: "a@例え.jp" },
    }),
  }));
  db.upsertMessages(mails.map((mail) => mail.envelope));
  for (const { envelope, text } of mails) {
    const auth = { spf: "unknown", dkim: "unknown", dmarc: "unknown" } as const;
    db.setBody({ messageId: envelope.id, text, html: null, headers: {}, auth });
  }
  // Indexed the way earlier versions did it: without splitting words.
  const old = anEnvelope(folders.inbox, 9, { subject: "old" });
  db.upsertMessages([old]);
  db.db
    .prepare("UPDATE messages_fts SET body = ? WHERE rowid = (SELECT rowid FROM messages WHERE id = ?)")
    .run("ประชุมใหญ่ 見積依頼", old.id);
  const found = (typed: string) => db.search(typed).map((message) => message.subject);

  test.each([
    ["ที่จอดรถ", ["parking"]],
    ["จอดรถ", ["parking"]],
    ["คณะกรรมการ", ["meeting"]],
    ["ประชุม", ["old", "meeting"]],
    ["พรุ่งนี้ กรรมการ", ["meeting"]],
    ["見積", ["old", "quote"]],
    ["会議", ["quote"]],
    ["pdf", ["quote"]],
    ["ファイル", ["quote"]],
    ["PDFファイル", ["quote"]],
    ["ます。PDF", ["quote"]],
    ["报价", ["invoice"]],
    ["山田", ["invoice", "quote", "meeting", "parking"]],
    // Doesn't match the end of another word, or a word that differs only in its vowel signs.
    ["นัด", []],
    ["มารถ", []],
  ])("%s finds %j", (typed, expected) => {
    expect(found(typed)).toEqual(expected);
  });

  test("mail is found at every letter while its words are typed", () => {
    const typed = {
      parking: "ที่จอดรถได้",
      meeting: "การประชุมคณะกรรมการ",
      quote: "お見積書を添付",
      invoice: "开会讨论发票",
    };
    for (const [subject, words] of Object.entries(typed)) {
      for (let end = 1; end <= words.length; end++) expect(found(words.slice(0, end))).toContain(subject);
    }
  });

  test("mail from an address in such letters can be blocked", async () => {
    const block = { pattern: "例え.jp", kind: "domain" as const, name: "", createdAt: "" };
    expect(await db.blocks.messagesFrom([block])).toHaveLength(mails.length);
  });

  test("mail that arrives again stays found, and deleted mail leaves the index", () => {
    db.upsertMessages(mails.map((mail) => mail.envelope));
    expect(found("จอดรถ")).toEqual(["parking"]);
    db.deleteMessages(mails.map((mail) => mail.envelope.id));
    expect(found("จอดรถ")).toEqual([]);
    expect(found("山田")).toEqual([]);
  });

  test("people are suggested by any word of their names", () => {
    db.book.noteSent({ name: "คุณสมชายใจดี", email: "somchai@example.net" });
    db.book.noteSent({ name: "田中がく", email: "tanaka@example.net" });
    const suggested = (typed: string) => db.suggestContacts(typed).map((person) => person.email);
    expect(suggested("สมชาย")).toEqual(["somchai@example.net"]);
    expect(suggested("ใจ")).toEqual(["somchai@example.net"]);
    expect(suggested("がく")).toEqual(["tanaka@example.net"]);
  });
});

test("Arabic names are found without the sign on their first letter, and without the article", () => {
  const { db, folders } = aMailStore();
  const senders = ["أحمد", "احمد", "إبراهيم الأحمد"].map((name) => ({ name, email: "a@x.org" }));
  db.upsertMessages(senders.map((from, n) => anEnvelope(folders.inbox, n + 1, { from })));
  const found = (typed: string) =>
    db.search(typed).map(({ from }) => senders.findIndex(({ name }) => name === from?.name));
  expect(["احمد", "أحمد", "ابراهيم", "الاحمد"].map(found)).toEqual([[2, 1, 0], [2, 1, 0], [2], [2]]);
});

test("a very long text takes no longer per word", () => {
  const { db, folders } = aMailStore();
  const mail = anEnvelope(folders.inbox, 1, { subject: SENTENCES.parking.repeat(27_000) });
  expect(cpuTime(() => db.upsertMessages([mail]))).toBeLessThan(2000);
  expect(db.search("จอดรถ")).toHaveLength(1);
});
