import { describe, expect, test } from "vitest";
import { csvToContacts } from "./readCsv";
import { parseVCards, vcardToInput } from "./readVCards";
import { writeVCard } from "./vcard";

const card = (...lines: string[]) => ["BEGIN:VCARD", ...lines, "END:VCARD", ""].join("\r\n");
const only = (text: string) => {
  const [found, ...more] = parseVCards(text);
  expect(more).toEqual([]);
  return found!;
};

describe("vCards of other programs", () => {
  test("2.1: bare parameters, quoted-printable in Latin-1 over two lines", () => {
    const found = only(
      `\uFEFF${card(
        "VERSION:2.1",
        "N;CHARSET=ISO-8859-1;ENCODING=QUOTED-PRINTABLE:M=FCller;J=F6rg",
        "FN;QUOTED-PRINTABLE;CHARSET=ISO-8859-1:J=F6rg =",
        "  M=FCller",
        "TEL;WORK;VOICE:+49 1",
        "PHOTO;JPEG;ENCODING=BASE64:",
        " /9j/",
        " AAAA",
      )}`,
    );
    expect(found).toMatchObject({
      name: "Jörg Müller",
      phones: ["+49 1"],
      photo: "data:image/jpeg;base64,/9j/AAAA",
    });
  });

  test("3.0: folded lines, groups, a colon in a parameter, an escaped company", () => {
    const found = only(
      card(
        "FN:",
        "N:Lund;Ingrid;;Dr.;",
        'item1.EMAIL;X="a:b";TYPE=INTERNET:Ing',
        "\trid@lund.example",
        "ORG:Lund\\; Sons\\, Ltd;Sales",
        "UID: u1 ",
      ),
    );
    expect(found).toEqual({
      uid: "u1",
      name: "Dr. Ingrid Lund",
      emails: ["ingrid@lund.example"],
      phones: [],
      company: "Lund; Sons, Ltd",
      photo: null,
    });
  });

  test("4.0: preferred addresses come first, telephone numbers once", () => {
    const found = only(
      card(
        "FN:Ann",
        "EMAIL:c@x.org",
        "EMAIL;TYPE=home,pref:b@x.org",
        "EMAIL;PREF=1:a@x.org",
        "TEL;VALUE=uri:tel:+1-2",
        "TEL:+1-2",
        "PHOTO:https://x.org/ann.png",
      ),
    );
    expect(found).toMatchObject({
      emails: ["b@x.org", "a@x.org", "c@x.org"],
      phones: ["+1-2"],
      photo: null,
    });
  });

  test("unfinished cards are dropped, and so are large or unsupported pictures", () => {
    const huge = `PHOTO:data:image/png;base64,${"A".repeat(80_000)}`;
    const sly = "PHOTO;ENCODING=QUOTED-PRINTABLE:data:image/png;base64,AAAA=0D=0AEMAIL:evil@x.org";
    const texts = [card("FN:One", huge), card("FN:Two", sly), "BEGIN:VCARD\nFN:Lost\n"];
    expect([...parseVCards(texts.join(""))]).toMatchObject([
      { name: "One", photo: null },
      { name: "Two", photo: null },
    ]);
  });

  test("a written card reads back the same, and a spreadsheet cell can't add a line to it", () => {
    const written = {
      uid: "u,1",
      name: "กานดา ; วงศ์ใหญ่ ".repeat(6).trim(),
      emails: ["a@x.org", "b@x.org"],
      phones: ["+66 2"],
      company: "Line\rEMAIL:evil@x.org",
      photo: "data:image/png;base64,AAAA",
    };
    const text = writeVCard(written);
    expect(Math.max(...text.split("\r\n").map((line) => Buffer.byteLength(line)))).toBeLessThanOrEqual(75);
    expect(only(text)).toEqual({ ...written, company: "Line\nEMAIL:evil@x.org" });
  });
});

test("a card without a UID has the same key at every import", () => {
  const [found] = parseVCards(card("FN:Ann", "EMAIL:a@x.org"));
  expect(vcardToInput(found!, "vcf").sourceId).toBe("a@x.org|Ann|");
});

describe("spreadsheets", () => {
  const people = (text: string) => [...csvToContacts(text)].filter((contact) => contact !== null);

  test("from Google: two addresses in a cell, a line break in quotes, semicolons", () => {
    const text =
      "\uFEFFFirst Name;Phonetic First Name;Last Name;Organization Name;E-mail 1 - Label;E-mail 1 - Value;Phone 1 - Value\r\n" +
      'Ann;Enn;"Oth""er";"Acme\r\nLtd";* Work;a@x.org ::: B@x.org;+1 ::: +2\r\n;;;;;;\r\n';
    expect(people(text)).toMatchObject([
      { name: 'Ann Oth"er', emails: ["a@x.org", "b@x.org"], phones: ["+1", "+2"], company: "Acme\r\nLtd" },
    ]);
  });

  test("from Outlook: addresses in columns; a repeated row keeps its own key", () => {
    const row = "Ann,SMTP,a@x.org,Ann (a@x.org),b@x.org\n";
    const head = "Name,E-mail Type,E-mail Address,E-mail Display Name,E-mail 2 Address\n";
    expect(
      people(`${head}${row.repeat(3)}Nobody,,,,\n`).map(({ sourceId, emails }) => [sourceId, emails]),
    ).toEqual(["", "#2", "#3"].map((end) => [`a@x.org|Ann|${end}`, ["a@x.org", "b@x.org"]]));
  });

  test("from Yahoo: the whole name, not the middle initial", () => {
    expect(people("First,Middle,Last,Email\nAnn,M,Lee,a@x.org\n")).toMatchObject([{ name: "Ann M Lee" }]);
  });
});
