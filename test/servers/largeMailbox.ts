import { mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { handToDovecot } from "./dovecot";
import type { MailServers, MailUser } from "./mailServers";
import { sampleMail } from "./sampleMail";
import { ME } from "./samples/sample";

const DAY = 24 * 3_600_000;
/** Within this many days, the mailbox has each message only once, like the sample mailbox. */
const RECENT_DAYS = 14;
/** The headers that tie the letters of a conversation together. */
const IDS = /^(?:Message-ID|In-Reply-To|References):.*(?:\r\n[ \t].*)*/gim;

/**
 * Writes the sample mailbox, then repeated copies of its mail, each a day older, directly into a mailbox that
 * no server has opened yet. This is the quick way to get many thousands of varied messages.
 */
export async function fillLargeMailbox(servers: MailServers, user: MailUser, count: number): Promise<void> {
  const maildir = servers.maildir(user);
  const samples = (await sampleMail()).map(({ raw, ...sample }) => ({
    ...sample,
    text: raw.toString("latin1").replaceAll(ME.address, user.email),
  }));
  for (let number = 0; number < count; number++) {
    const { text, folder, date, flags } = samples.at(-1 - (number % samples.length))!;
    const copy = Math.floor(number / samples.length);
    const time = copy === 0 ? date : new Date(date.getTime() - (RECENT_DAYS + copy) * DAY);
    const own = text
      .replace(IDS, (header) => header.replaceAll("@", `.${copy}@`))
      .replace(/^Date:.*/m, `Date: ${time.toUTCString()}`);
    const flagged = copy === 0 && flags.includes("\\Flagged") ? "F" : "";
    const seen = copy > 0 || flags.includes("\\Seen") ? "S" : "";
    put(folder === "INBOX" ? maildir : join(maildir, `.${folder}`), own, time, number, flagged + seen);
  }
  handToDovecot(join(maildir, ".."));
}

function put(folder: string, text: string, time: Date, number: number, flags: string): void {
  for (const name of ["cur", "new", "tmp"]) mkdirSync(join(folder, name), { recursive: true });
  const seconds = Math.floor(time.getTime() / 1000);
  const path = join(folder, "cur", `${seconds}.M${number}P1.large,S=${text.length}:2,${flags}`);
  writeFileSync(path, text, "latin1");
  utimesSync(path, seconds, seconds);
}
