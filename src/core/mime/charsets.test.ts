import { expect, it } from "vitest";
import { decodeHeader } from "./charsets";

/** Thai letters as TIS-620 has them, and all others as Western programs wrote them. */
const bytes = (text: string) =>
  Buffer.from(
    [...text].map((letter) => letter.charCodeAt(0)).map((code) => (code < 0x0e00 ? code : code - 0x0d60)),
  );

it.each([
  ["the charset of the text", "tis-620", "สวัสดี"],
  ["another charset that the text declares", "windows-1252", "สวัสดี"],
  ["an unknown charset", "x-thai", "สรุปงานQ1"],
  ["no charset", null, "Re: สวัสดี"],
  ["UTF-8, which it isn't", "utf-8", "สวัสดี"],
  ["a charset that no header can have", "utf-16", "สวัสดี"],
  ["Western letters without a charset", undefined, "Größe à créer"],
  ["Western signs and letters in a row", "iso-8859-1", "¡¡¡Última hora!!! åäö"],
])("a header is read with %s", (_, charset, text) => {
  const utf8 = "To: สมชาย <a@b.th>\r\n";
  const header = Buffer.concat([bytes(`Subject: ${text}\r\n ${text}\r\n`), Buffer.from(utf8)]);
  expect(decodeHeader(header, charset)).toBe(`Subject: ${text}\r\n ${text}\r\n${utf8}`);
});

it("a UTF-8 header that was cut off in the middle of a letter stays readable", () => {
  const header = Buffer.from("Subject: ขอเชิญประชุม");
  expect(decodeHeader(header.subarray(0, -1), "utf-8")).toBe("Subject: ขอเชิญประชุ\ufffd");
});
