import { describe, expect, test } from "vitest";
import { cpuTime } from "../../../test/fixtures/cpuTime";
import { redact } from "./redact";
import { shortHash } from "./shortHash";

const context = {
  secrets: ["me@home.example", "imap.home.example", "pa/ss word!"],
  names: ["Nina Berg", "Jo"],
  folders: ["Divorce", "Inbox"],
  homeDir: "/home/nina",
};

describe("redact", () => {
  test.each([
    ["A1 LOGIN bob secret", "<credentials line removed>"],
    [
      "2026-01-01T10:00:00.000Z WARN [imap] A1 LOGIN bob secret",
      "2026-01-01T10:00:00.000Z WARN [imap] <credentials line removed>",
    ],
    ["Authorization: Bearer abc", "<credentials line removed>"],
    ["to: a@b.example, c@d.example", "to: <removed>"],
    ["to:", "to:"],
    ["see https://bob:pw@files.test:8443/a/b?x=1#top", "see https://<host>:8443/…?…#…"],
    ["at https://bob:pa%2Fss%20word!@files.test/a/b?x=1", "at https://<host>/…?…"],
    [
      "at https://me@home.example@files.test/a and imaps://imap.home.example:993/INBOX/x",
      "at https://<host>/… and imaps://<host>:993/…",
    ],
    ["at https://files.test/a?for=me@home.example&x=1", "at https://<host>/…?…"],
    ["https://nuvelomail.example/help/tabs", "https://nuvelomail.example/help/tabs"],
    ["file:///C:/x", "file:///…"],
    ['{"password":"a b","count":3}', '{"password":<removed>,"count":3}'],
    ["passwordHint=cat monkey=1", "passwordHint=cat monkey=1"],
    ["folder=Taxes folder=INBOX", "folder=<folder> folder=INBOX"],
    ["pa%2Fss%20word! and cGEvc3Mgd29yZCE", "<removed> and <removed>"],
    ["written by nina berg for Jo in Divorce", "written by <name> for <name> in <folder>"],
    ["mail from Dr. Anna Weiss <anna@weiss.test> came", "mail from <email> came"],
    ["anna [at] weiss.test", "<email>"],
    ["10.0.0.12 and fe80::1%eth0 and ::", "<ip> and <ip> and ::"],
    ["connect mail.weiss.test.", "connect <host>"],
    ["could not read my tax return 2025.pdf", "could not read <file>"],
    ["id 3f2b8c1e-1111-4222-8333-123456789abc", "id 3f2b8c1e-1111-4222-8333-123456789abc"],
    ["id 3F2B8C1E-1111-4222-8333-123456789ABC", "id <removed>"],
    ["open '/home/nina/Health records/Ann's scan.xyz' ⏎ next", "open '<path> ⏎ next"],
    ["read file:///media/nina/Stick/My plan", "read <path>"],
    ["in /home/nina and /home/other/y", "in <path> and <path>"],
    ["refused <สมชาย@ตัวอย่าง.ไทย>", "refused <email>"],
    ["lost: ผลตรวจเลือด.pdf", "lost: <file>"],
    ["id <bob@x.test>", "id <email>"],
  ])("%s", (line, wanted) => {
    expect(redact(line, context)).toBe(wanted);
  });

  test("a private value may hold any character", () => {
    const password = String.fromCharCode(...Array.from({ length: 94 }, (_, at) => at + 33)).replace("@", "");
    expect(redact(`tried ${password} twice`, { secrets: [password] })).toBe("tried <removed> twice");
  });

  test("a generated id always reads the same", () => {
    const wanted = `<mid:${shortHash("a1b2c3@x.test")}>`;
    expect(redact("sent <A1b2c3@x.test>")).toBe(`sent ${wanted}`);
    expect(redact("message-id=a1b2c3@x.test")).toBe(`message-id=${wanted}`);
  });

  test("a cut word does not survive the cut", () => {
    const line = `${"word ".repeat(399)}secret-at-the-cut`;
    const once = redact(line);
    expect(once).toBe(`${"word ".repeat(399)} …(cut)`);
    expect(redact(once)).toBe(once);
  });

  test("hostile lines and many private values stay quick", () => {
    const folders = Array.from({ length: 500 }, (_, i) => `Private folder ${i}`);
    const known = { folders };
    redact("warm", known);
    for (const piece of ["a.", "a@", "A ", '"', "=?a", "x=", "1:", "<a@", "a-", "(", "[at]"]) {
      const line = piece.repeat(2000 / piece.length);
      expect(
        cpuTime(() => redact(line, known)),
        piece,
      ).toBeLessThan(300);
    }
  });
});

test.each([
  ["A-", "names with hyphens, as a server may say them"],
  ["'a B ", "quotation marks"],
  ["&", "signs"],
  ["เ", "a script without spaces"],
])("no line blocks the program: %s, %s", (text) => {
  expect(cpuTime(() => redact(text.repeat(2000)))).toBeLessThan(1000);
});

test("shortHash is the same everywhere", () => {
  expect([shortHash("abc"), shortHash("")]).toEqual(["1a47e90bb7", "811c9dc55a"]);
});
