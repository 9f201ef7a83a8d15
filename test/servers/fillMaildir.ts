import { mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { handToDovecot } from "./dovecot";

/** Quickly fills a mailbox that no server has opened yet by writing plain mail into it, newest last. */
export function fillMaildir(
  maildir: string,
  count: number,
  { minutesApart = 5, allUnread = false } = {},
): void {
  for (const name of ["cur", "new", "tmp"]) mkdirSync(join(maildir, name), { recursive: true });
  const now = Math.floor(Date.now() / 1000);
  for (let i = 0; i < count; i++) {
    const time = now - (count - i) * minutesApart * 60;
    const raw = message(i, new Date(time * 1000).toUTCString());
    const path = join(
      maildir,
      "cur",
      `${time}.M${i}P1.bench,S=${raw.length}:2,${i % 5 && !allUnread ? "S" : ""}`,
    );
    writeFileSync(path, raw);
    utimesSync(path, time, time);
  }
  handToDovecot(join(maildir, ".."));
}

/** One in three is a newsletter, and three in four are replies. */
function message(i: number, date: string): string {
  const sender = `person${i % 400}@company${i % 60}.example`;
  const id = (at: number) => `<message-${at}@company.example>`;
  const root = i - (i % 4);
  return [
    `From: Person ${i % 400} <${sender}>`,
    "To: Anna Berger <anna@example.test>",
    `Subject: ${i % 4 ? "Re: " : ""}Plan ${root} for the ${["garden", "harbour", "station", "school"][i % 4]}`,
    `Message-ID: ${id(i)}`,
    ...(i === root ? [] : [`In-Reply-To: ${id(i - 1)}`, `References: ${id(root)} ${id(i - 1)}`]),
    `Date: ${date}`,
    ...(i % 3
      ? []
      : [`List-Unsubscribe: <https://company${i % 60}.example/leave?u=${i}>`, "Precedence: bulk"]),
    "MIME-Version: 1.0",
    'Content-Type: multipart/alternative; boundary="parts"',
    "",
    "--parts",
    "Content-Type: text/plain; charset=utf-8",
    "",
    `Dear Anna, this is letter number ${i}. ${"We should talk about it this week. ".repeat(12)}`,
    "--parts",
    "Content-Type: text/html; charset=utf-8",
    "",
    `<p>Dear Anna, this is letter number ${i}.</p>`,
    "--parts--",
    "",
  ].join("\r\n");
}
