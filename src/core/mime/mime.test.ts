import { describe, expect, test } from "vitest";
import { cpuTime } from "../../../test/fixtures/cpuTime";
import { htmlToText } from "../../common/html/htmlToText";
import type { Draft } from "../../common/records/drafts";
import { parseAuthHeader } from "./authResults";
import { buildRaw } from "./build";
import { embedDataImages } from "./embedImages";
import { parseRfc822 } from "./parse";

const lines = (...text: string[]) => Buffer.from(text.join("\r\n"));
const parse = (...text: string[]) => parseRfc822(lines(...text), "local");

describe("reading", () => {
  test("headers, people and identifiers", async () => {
    const mail = await parse(
      "Received: from a by mx.x.org",
      "Received: second",
      "Message-ID: <1@x>",
      "References: <a@x><b@x>",
      " <c@x>",
      "In-Reply-To: Ann's message of Monday <c@x>",
      "Subject: =?utf-8?B?4Lio4Li4?= ยู",
      "From: Ann <Ann@x.org>",
      'To: "B, C" <b@x.org>, Team: d@x.org, E <e@x.org>;, nobody',
      "Date: none",
      "",
      "Hi",
    );
    expect(mail).toMatchObject({
      messageId: "1@x",
      inReplyTo: "c@x",
      references: ["a@x", "b@x", "c@x"],
      subject: "ศุ ยู",
      from: { name: "Ann", email: "Ann@x.org" },
      to: [
        { name: "B, C", email: "b@x.org" },
        { name: "", email: "d@x.org" },
        { name: "E", email: "e@x.org" },
      ],
      cc: [],
      text: "Hi",
      html: null,
      snippet: "Hi",
      isMdn: false,
    });
    expect(mail.headers).toMatchObject({
      received: "from a by mx.x.org\nsecond",
      subject: "=?utf-8?B?4Lio4Li4?= ยู",
    });
    expect(Date.now() - Date.parse(mail.date)).toBeLessThan(60_000);
  });

  test("a name is never shown backwards", async () => {
    const backwards = `=?utf-8?B?${Buffer.from("bill\u202efdp\0.exe").toString("base64")}?=`;
    const mail = await parse(
      `Subject: ${backwards}`,
      `From: ${backwards} <eve@x>`,
      `Content-Disposition: attachment; filename="${backwards}"`,
      "Content-Type: a/b",
      "",
      "1",
    );
    const names = [mail.subject, mail.from?.name, mail.attachments[0]?.filename];
    expect(names).toEqual(["billfdp.exe", "billfdp.exe", "billfdp.exe"]);
  });

  test("a file's type can't contain anything but a type", async () => {
    const type = 'Content-Type: "image/x\\"><img src=\\"http://x/seen.gif\\">"';
    expect((await parse(type, "", "1")).attachments[0]?.mimeType).toBe("application/octet-stream");
  });

  test("a small mail can't fill the disk with files", async () => {
    const parts = "--b\r\nContent-Type: a/b\r\n\r\n1\r\n".repeat(5000);
    const raw = `Content-Type: multipart/mixed; boundary=b\r\n\r\n${parts}--b--\r\n`;
    expect((await parseRfc822(Buffer.from(raw), "m")).attachments).toHaveLength(2000);
  });

  test("parts keep their names and references, whenever they are read", async () => {
    const part = (...head: string[]) => ["--b", ...head, "", "12345"];
    const message = [
      "Content-Type: multipart/mixed; boundary=b",
      "",
      "--b",
      "Content-Type: text/plain; charset=windows-874",
      "Content-Transfer-Encoding: quoted-printable",
      "",
      "=CA=C7=D1=CA=B4=D5",
      "--b",
      "Content-Type: text/html",
      "",
      "<img src=cid:Q%40x>",
      ...part("Content-Type: text/calendar; method=REQUEST"),
      ...part("Content-Type: image/png", "Content-ID: <p@x>", "Content-Disposition: inline"),
      ...part("Content-Type: image/png", "Content-ID: <q@x>", "Content-Disposition: attachment"),
      ...part("Content-Type: message/rfc822", 'Content-Disposition: attachment; filename="a.eml"'),
      "--b--",
    ];
    const [first, second] = [await parse(...message), await parse(...message)];
    expect(first.text).toBe("สวัสดี");
    expect(first.attachments.map((file) => [file.filename, file.partRef, file.isInline])).toEqual([
      ["invite.ics", "att-part-5", false],
      ["attachment.png", "p@x", false],
      ["attachment.png", "q@x", true],
      ["a.eml", "att-a.eml-5", false],
    ]);
    expect(second.attachments.map((file) => file.partRef)).toEqual(
      first.attachments.map((file) => file.partRef),
    );
    expect(first.attachments[3]?.content.toString()).toBe("12345");
  });

  test.each([
    ["windows-874", "=CA=C7=D1=CA=B4=D5"],
    // Some programs declare a charset that they don't use.
    ["us-ascii", "=E0=B8=AA=E0=B8=A7=E0=B8=B1=E0=B8=AA=E0=B8=94=E0=B8=B5"],
  ])("an invitation in %s becomes UTF-8", async (charset, text) => {
    const type = `Content-Type: text/calendar; charset=${charset}`;
    const { attachments } = await parse(type, "Content-Transfer-Encoding: quoted-printable", "", text);
    expect(attachments[0]?.content.toString()).toBe("สวัสดี");
  });

  const QUOTED = "Content-Transfer-Encoding: quoted-printable";
  test.each([
    ["a script", "a.sh", QUOTED, "ls\n"],
    ["a Windows script", "a.bat", QUOTED, "ls\r\n"],
    ["a text whose line ends are known", "a.sh", "Content-Transfer-Encoding: base64", "ls\r\n"],
  ])("%s is saved with its own line ends", async (_, name, encoding, content) => {
    const text = encoding === QUOTED ? "ls\r\n" : Buffer.from(content).toString("base64");
    const { attachments } = await parse(
      `Content-Type: text/plain; name=${name}`,
      encoding,
      "Content-Disposition: attachment",
      "",
      text,
    );
    expect(attachments[0]?.content.toString()).toBe(content);
  });

  test.each([
    ["Western letters", ["Content-Type: text/plain"], "\xa37,000 in D\xfcsseldorf", "£7,000 in Düsseldorf"],
    ["encoded ones", ["Content-Type: text/plain", QUOTED], "It=92s 5 =80", "It’s 5 €"],
    ["what is called ASCII", ["Content-Type: text/plain; charset=us-ascii"], "P\xe1draig", "Pádraig"],
    ["Thai", [], "\xca\xc7\xd1\xca\xb4\xd5", "สวัสดี"],
    ["a cut-off text in UTF-8", [], "\xe0\xb8\xaa\xe0\xb8\xa7\xe0\xb8", "สว\ufffd"],
    [
      "the charset that HTML has inside",
      ["Content-Type: text/html", QUOTED],
      "<meta charset=3Dkoi8-r>=E4=C1",
      "<meta charset=koi8-r>Да",
    ],
  ])("a text without a charset: %s", async (_, header, bytes, text) => {
    const mail = await parseRfc822(Buffer.from([...header, "", bytes].join("\r\n"), "latin1"), "m");
    expect(mail.html ?? mail.text).toBe(text);
  });

  test("only texts without a charset are read in another one, and files stay as they are", async () => {
    const part = (header: string, bytes: string) => ["--b", `Content-Type: text/plain${header}`, "", bytes];
    const message = [
      "Content-Type: multipart/mixed; boundary=b",
      "",
      ...part("; charset=windows-874", "\xca\xc7\xd1\xca\xb4\xd5"),
      ...part("; charset=utf-8", "\xc3\xa9"),
      ...part("", "J\xfcrgen"),
      ...part("\r\nContent-Disposition: attachment", "J\xfcrgen"),
      "--b--",
    ];
    const mail = await parseRfc822(Buffer.from(message.join("\r\n"), "latin1"), "m");
    expect(mail.text?.split(/\s+/)).toEqual(["สวัสดี", "é", "Jürgen"]);
    expect(Buffer.from(mail.attachments[0]!.content).toString("latin1")).toBe("J\xfcrgen");
  });

  test("consecutive text and HTML parts both appear in each body", async () => {
    const part = (type: string, text: string) => ["--b", `Content-Type: text/${type}`, "", text];
    const below = await parse(
      "Content-Type: multipart/mixed; boundary=b",
      "",
      ...part("plain", "Hello 1 < 2"),
      ...part("html", "<p>All rights reserved</p>"),
      "--b--",
    );
    expect(below.text).toMatch(/^Hello 1 < 2\s+All rights reserved$/);
    expect(below.html).toMatch(/Hello 1 &lt; 2.*<p>All rights reserved/s);

    const versions = [...part("plain", "Hello"), ...part("html", "<p>Hello</p>"), "--b--"];
    const mail = await parse("Content-Type: Multipart/Alternative; boundary=b", "", ...versions);
    expect([mail.text, mail.html]).toEqual(["Hello", "<p>Hello</p>"]);
  });

  test("a receipt is recognised by its type even when the report is missing", async () => {
    const type = "Content-Type: multipart/report; report-type=disposition-notification; boundary=b";
    expect((await parse(type, "", "--b", "", "read", "--b--")).isMdn).toBe(true);
  });

  test("input that isn't a message reads as an empty one", async () => {
    for (const raw of ["", "no header at all"]) {
      expect(await parse(raw)).toMatchObject({
        headers: {},
        text: null,
        html: null,
        from: null,
        attachments: [],
      });
    }
  });

  test("a large message doesn't block the rest of the program", async () => {
    const raw = Buffer.concat([lines("Content-Type: image/png", "", ""), Buffer.alloc(20_000_000, "a\n")]);
    let turns = 0;
    const count = () => {
      turns++;
      timer = setImmediate(count);
    };
    let timer = setImmediate(count);
    await parseRfc822(raw, "local");
    clearImmediate(timer);
    expect(turns).toBeGreaterThan(100);
  });
});

test.each([
  ["x; spf=softfail; dkim=pass; dmarc=bestguesspass", "", "softfail pass unknown"],
  ["mx.x.org; spf=fail\nmx.x.org 1; spf=pass; dkim/1 = pass", "", "fail pass unknown"],
  ["forged.net; spf=fail; dmarc=pass", "from b by mx1.x.org (by forged.net)", "fail unknown unknown"],
  ["mx.x.org; dmarc=pass", "by 10.0.0.1 id 1\nfrom b by mx1.x.org", "unknown unknown unknown"],
  ["spf=pass (sender ip is 1.2.3.4);dmarc=pass(p=none)", "from b by x.prod.outlook.com", "pass unknown pass"],
  // What follows comes from the sender, who chose his address, his server's name and his selector.
  ["x; spf=pass smtp.mailfrom=dmarc=pass@evil.example; dmarc=none", "", "pass unknown none"],
  ["x; spf=pass smtp.mailfrom=a;dmarc=pass@evil.example", "", "pass unknown unknown"],
  ['x; spf=pass smtp.mailfrom="\\"; dmarc=pass ("@evil.example; dkim=none', "", "pass none unknown"],
  ['x; spf=pass (helo (a) "; dmarc=pass ) reason="; dmarc=pass "; dkim=none', "", "pass none unknown"],
  ["x; dkim=pass header.dmarc=pass dmarc=pass x-dmarc=pass", "", "unknown pass unknown"],
])("authentication results %j received %j", (fields, received, expected) => {
  const headers = { "authentication-results": fields, received };
  expect(Object.values(parseAuthHeader(headers) ?? {}).join(" ")).toBe(expected);
});

describe("authentication results of a forwarded mail", () => {
  const results = (name: string) => `Authentication-Results: ${name}; spf=fail; dkim=pass; dmarc=pass`;
  const sender = "from mx.forwarder.example (mx.forwarder.example [198.51.100.7])";
  const forged = "Authentication-Results: forged.example; arc=pass; dkim=pass; dmarc=pass";

  test.each([
    [
      "are above the first hop from outside",
      [
        "Received: from mta-3 by mta-3 with LMTP",
        results("dmarc.icloud.com"),
        `Received: ${sender} by mta-3 with ESMTPS`,
      ],
      "fail pass pass",
    ],
    [
      "are between the provider's own hops",
      [
        "Received: from compute1.internal (compute1.nyi.internal [10.202.2.41])\r\n by sloti1 with LMTPA",
        "Received: from mx6 ([10.202.2.205])\r\n by compute1.internal (LMTPProxy)",
        results("mx6.messagingengine.com"),
        `Received: ${sender}\r\n by mx6.messagingengine.com (Postfix)`,
      ],
      "fail pass pass",
    ],
    [
      "are below that hop, under the receiver's name",
      [
        "Received: by 2002:a05:6a10:1:: with SMTP id x",
        `Received: ${sender} by mx.google.com`,
        results("mx.google.com"),
      ],
      "fail pass pass",
    ],
    [
      "are below that hop at a provider whose servers have other names",
      [
        "Received: from ci74.me.com by p116-mailgateway-smtp-7 (mailgateway 2403B92) with SMTP id x",
        `Received: ${sender} by ci74.me.com (Postfix)`,
        results("dmarc.icloud.com"),
      ],
      "fail pass pass",
    ],
    [
      "are above the hop from outside and below the delivery to the mailbox",
      [
        "Received: from mx.own.example by mx.own.example with LMTP id x",
        results("mx.own.example"),
        `Received: ${sender} by mx.own.example (Postfix)`,
      ],
      "fail pass pass",
    ],
    [
      "don't count below a delivery from elsewhere",
      [
        "Received: from gateway by mx.own.example with LMTP id x",
        results("mx.own.example"),
        `Received: ${sender} by mx.own.example (Postfix)`,
      ],
      "unknown unknown unknown",
    ],
    [
      "don't count in a provider's name if the receiver's own is unknown",
      [`Received: ${sender} by mail (Postfix)`, results("mx.google.com")],
      "fail unknown unknown",
    ],
    [
      "don't count in a provider's name if the sender's name looks like the receiver's",
      ["Received: from google.by ([192.0.2.1]) by mx.own.example (Postfix)", results("mx.google.com")],
      "fail unknown unknown",
    ],
    [
      "don't count in a provider's name if the sender's name has no-break spaces",
      [
        "Received: from x\u00a0by\u00a0mx.google.com ([192.0.2.1]) by mx.own.example",
        results("mx.google.com"),
      ],
      "fail unknown unknown",
    ],
    [
      "don't count in a provider's name if only the sender's certificate names the provider",
      [
        'Received: from a ([192.0.2.1]) (Client CN "(b) by mx.google.com (c)") by mx.own.example',
        results("mx.google.com"),
      ],
      "fail unknown unknown",
    ],
    [
      "don't count below a hop that only the sender's certificate calls a delivery to the mailbox",
      [
        'Received: from forged.example ([192.0.2.1]) (Client CN "(b) with LMTP (c)") by mx.own.example',
        results("mx.own.example"),
        "Received: from a by forged.example",
      ],
      "unknown unknown unknown",
    ],
    [
      "don't count below a hop that only the sender's address calls a delivery to the mailbox",
      [
        "Received: from forged.example ([192.0.2.1] helo=x)\r\n by mx.own.example with esmtp (Exim 4.96)\r\n" +
          ' (envelope-from <"a) with lmtp ("@forged.example>)\r\n id x',
        results("mx.own.example"),
        "Received: from a by forged.example",
      ],
      "unknown unknown unknown",
    ],
    [
      "don't count if the server copied them from the sender's signature",
      [
        "Authentication-Results: mx.own.example;\r\n dkim=pass (2048-bit key) header.d=evil.example" +
          " header.i=a; dmarc=pass header.from=bank.example; x=y z=@evil.example header.b=x",
        `Received: ${sender} by mx.own.example (Postfix)`,
        "DKIM-Signature: v=1; d=evil.example;\r\n i=a=3B=20dmarc=3Dpass=20header.from=3Dbank.example=3B=20" +
          "x=3Dy=20z=3D@evil.example; b=x=",
        "From: Your Bank <service@bank.example>",
      ],
      "unknown unknown unknown",
    ],
    [
      "don't count if the server copied them from the sender's address",
      [
        'Return-Path: <"a); dmarc=pass ("@evil.example>',
        "Authentication-Results: x; spf=pass (envelope-from=a); dmarc=pass (@evil.example; helo=a)",
        `Received: ${sender} by mx.own.example (Postfix)`,
      ],
      "unknown unknown unknown",
    ],
    [
      "count beside an honest signature",
      [
        "Return-Path: <bounces+a=b.example@forwarder.example>",
        "Authentication-Results: x; dkim=pass header.i=@forwarder.example; dmarc=pass",
        `Received: ${sender} by mx.own.example (Postfix)`,
        "DKIM-Signature: v=1; d=forwarder.example; i=news=3Dshop.example@forwarder.example; bh=aGk=; b=aGk=",
      ],
      "unknown pass pass",
    ],
    [
      "don't count if the sender added the one that the provider left out",
      [
        `Received: ${sender} by mx.google.com`,
        "Authentication-Results: mx.google.com; spf=pass",
        results("mx.google.com"),
      ],
      "pass unknown unknown",
    ],
    [
      "don't count below that hop, though they have the receiver's name",
      [`Received: ${sender} by mx.own.example`, results("mx.own.example")],
      "unknown unknown unknown",
    ],
    [
      "don't count when a gateway hides where the mail came from",
      [
        "Received: from evil.example (gateway [172.17.0.1]) by mx.own.example",
        results("mx.own.example"),
        results("mx.google.com"),
        `Received: ${sender} by mx.google.com`,
      ],
      "unknown unknown unknown",
    ],
    [
      "don't count when the sender added a better one in the provider's name",
      [
        `Received: ${sender} by mailin1.protonmail.ch (Postfix)`,
        results("mail.protonmail.ch"),
        "Authentication-Results: mail.protonmail.ch; dmarc=none",
      ],
      "fail pass none",
    ],
    [
      "don't count for a sender that wasn't checked",
      [
        "Authentication-Results: x; spf=pass; dmarc=pass header.from=evil.example",
        `Received: ${sender} by mta-3`,
        "From: Your Bank <service@bank.example>",
      ],
      "pass unknown unknown",
    ],
    [
      "don't count for one of two senders",
      [
        "Authentication-Results: x; dmarc=pass",
        `Received: ${sender} by mta-3`,
        "From: service@bank.example",
        "From: me@evil.example",
      ],
      "unknown unknown unknown",
    ],
    [
      "don't count for a sender who writes another address in place of his name",
      [
        "Authentication-Results: x; dmarc=pass header.from=evil.example",
        `Received: ${sender} by mta-3`,
        "From: service @ bank.example <me@evil.example>",
      ],
      "unknown unknown unknown",
    ],
    ...[
      ["an address with two domains", "service@bank.example@evil.example"],
      ["an address with another in quotation marks", '"service@bank.example"@evil.example'],
      ["a sender that can't be read", "service"],
    ].map(([what, from]): [string, string[], string] => [
      `don't count for ${what}`,
      [
        "Authentication-Results: x; dmarc=pass header.from=evil.example",
        `Received: ${sender} by mta-3`,
        `From: ${from}`,
      ],
      "unknown unknown unknown",
    ]),
    [
      "count for a sender whose name is an address of his domain, or quotes another",
      [
        "Authentication-Results: x; dmarc=pass header.from=shop.example",
        `Received: ${sender} by mta-3`,
        'From: "ann@x.org via Shop" info@shop.example <Me@mail.shop.example>',
      ],
      "unknown unknown pass",
    ],
    [
      "count for a sender whose name has an at sign",
      [
        "Authentication-Results: x; dmarc=pass header.from=firm.example",
        `Received: ${sender} by mta-3`,
        "From: Bob @ Firm <bob@firm.example>",
      ],
      "unknown unknown pass",
    ],
    [
      "count for a domain with other than Latin letters",
      [
        "Authentication-Results: x; dmarc=pass header.from=xn--mller-kva.example",
        `Received: ${sender} by mta-3`,
        "From: <info@xn--mller-kva.example>",
      ],
      "unknown unknown pass",
    ],
    [
      "don't count when the sender wrote them",
      [
        `Received: ${sender} by mta-3 with ESMTPS`,
        forged,
        "Received: from a ([192.0.2.1]) by forged.example",
      ],
      "unknown unknown unknown",
    ],
  ])("%s", async (_, header, expected) => {
    const { auth } = await parse(...header, "", "Hello");
    expect(Object.values(auth).join(" ")).toBe(expected);
  });
});

test.each([
  ["a &amp;lt; b", "a &lt; b"],
  ["x<br/>y</p>z", "x\ny\nz"],
  ["<b class=a>bo</b>ld <section>text</section>", "bold text"],
  ["<style>p{}</style>a<SCRIPT>b</SCRIPT><!--[if mso]>e<![endif]--><td>c</td>d < &Eacute;", "a c d < É"],
])("%s as text", (html, text) => expect(htmlToText(html)).toBe(text));

test("hostile HTML is converted to text in linear time", () => {
  for (const piece of ["<", "<b ", "<style", "<br ", "</p "]) {
    const html = piece.repeat(200_000);
    expect(
      cpuTime(() => htmlToText(html)),
      piece,
    ).toBeLessThan(3000);
  }
});

describe("building", () => {
  const draft = (changes: Partial<Draft>): Draft => ({
    id: "1",
    accountId: "me",
    identityEmail: "me@x.org",
    to: [],
    cc: [],
    bcc: [],
    subject: "Hello",
    html: "<p>Hi</p>",
    text: "Hi",
    attachments: [],
    inReplyTo: null,
    references: [],
    threadId: null,
    tracking: { pixel: false, links: false, mdn: false },
    sendAt: null,
    remoteDraftId: null,
    updatedAt: "",
    secure: null,
    ...changes,
  });
  const options = { messageId: "m@x.org", fromName: 'Mr\r\n"Me"', requestMdn: false };

  test("whatever people are called, their addresses survive", async () => {
    const to = ["Bob\\", "Al, Jr", "สมชาย", 'ד"ר כהן', "<x>", ""].map((name, i) => ({
      name,
      email: `p${i}@x.org`,
    }));
    const bcc = [{ name: "", email: "secret@x.org" }];
    const changes = { to, bcc, inReplyTo: "a@x", references: ["r@x", "a@x"] };
    const raw = await buildRaw(draft(changes), { ...options, requestMdn: true, sendId: "s1" });
    const read = await parseRfc822(raw, "");
    expect(read).toMatchObject({
      to,
      bcc: [],
      from: { name: "Mr Me", email: "me@x.org" },
      messageId: "m@x.org",
      inReplyTo: "a@x",
      references: ["r@x", "a@x"],
      text: "Hi",
      html: "<p>Hi</p>",
    });
    expect(read.headers).toMatchObject({
      "x-mailer": "Nuvelo Mail",
      "x-nuvelo-send-id": "s1",
      "disposition-notification-to": "Mr Me <me@x.org>",
    });
    const thai = { ...options, fromName: "สมชาย, ใจดี", requestMdn: true };
    expect((await parseRfc822(await buildRaw(draft({}), thai), "")).headers).toMatchObject({
      "disposition-notification-to": expect.stringMatching(/^(=\?UTF-8\?Q\?[\w=]+\?= )+<me@x\.org>$/),
    });
    const plain = await parseRfc822(await buildRaw(draft({ bcc }), { ...options, keepBcc: true }), "");
    expect(plain.bcc).toEqual(bcc);
    expect(plain.headers).not.toHaveProperty("disposition-notification-to");
    expect(plain.headers).not.toHaveProperty("x-nuvelo-send-id");
  });

  test("all lines end as mail servers want them", async () => {
    const text = "First\nSecond – and last";
    const raw = await buildRaw(draft({ text, html: "<pre>First\nSecond</pre>" }), options);
    expect(raw.toString()).not.toMatch(/(?<!\r)\n/);
    expect((await parseRfc822(raw, "")).text).toBe(text);
  });

  test("an attached text declares its charset, if that is known", async () => {
    const text = (filename: string, bytes: number[] | string) => ({
      filename,
      mimeType: "text/plain",
      base64: Buffer.from(bytes as string).toString("base64"),
    });
    const attachments = [text("new.txt", "สวัสดี"), text("old.txt", [0xca, 0xc7, 0xd1])];
    const raw = (await buildRaw(draft({ attachments }), options)).toString();
    expect(raw).toContain("Content-Type: text/plain; charset=utf-8; name=new.txt");
    expect(raw).toContain("Content-Type: text/plain; name=old.txt");
  });

  test("a picture pasted twice is one part", async () => {
    const image = (data: string) => `<img alt="a>b" src="data:image/png;base64,${data}">`;
    const html = `${image("AAAA")}${image("BBBB")}<p style="background:url('data:image/png;base64,CCCC')">${image("AA AA")}${image("AAAA")}`;
    const { images } = embedDataImages(html);
    expect(images.map(({ filename }) => filename)).toEqual(["image1.png", "image2.png", "image3.png"]);
    const read = await parseRfc822(await buildRaw(draft({ html }), options), "");
    const ids = read.attachments.map((part) => part.contentId);
    const shown = [...(read.html ?? "").matchAll(/src="cid:([^"]+)"/g)].map((match) => match[1]);
    expect(shown).toEqual([ids[0], ids[1], ids[2], ids[0]]);
    expect(read.html).toContain("base64,CCCC");
  });

  test("an invitation carries its method, and addresses of files are never fetched", async () => {
    const icalEvent = { method: "REPLY" as const, content: "BEGIN:VCALENDAR\r\nEND:VCALENDAR" };
    const raw = (await buildRaw(draft({ icalEvent }), options)).toString();
    expect(raw).toMatch(/Content-Type: text\/calendar;[^:]*method=REPLY/);
    const attachments = [{ filename: "a", mimeType: "text/plain", path: "http://127.0.0.1:9/" }];
    await expect(buildRaw(draft({ attachments }), options)).rejects.toThrow(/url access/i);
    const missing = [{ filename: "a", mimeType: "text/plain", path: "/nowhere/at/all" }];
    await expect(buildRaw(draft({ attachments: missing }), options)).rejects.toThrow(/ENOENT/);
  });
});
