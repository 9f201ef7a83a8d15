import { execFileSync } from "node:child_process";
import { mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { MailServers, MailUser } from "./mailServers";
import { sampleMail } from "./sampleMail";
import { ME } from "./samples/sample";

const MONTH = 30 * 24 * 3_600_000;
/** The headers that tie the letters of a conversation together. */
const IDS = /^(?:Message-ID|In-Reply-To|References):.*(?:\r\n[ \t].*)*/gim;

/**
 * The sample mailbox over and over, a month further back each time, laid into a mailbox that no server has opened
 * yet: the quick way to many thousand varied messages.
 */
export async function fillYears(servers: MailServers, user: MailUser, count: number): Promise<void> {
  const maildir = servers.maildir(user);
  const samples = (await sampleMail()).map(({ raw, ...sample }) => ({
    ...sample,
    text: raw.toString("latin1").replaceAll(ME.address, user.email),
  }));
  for (let written = 0, month = 0; written < count; month++) {
    for (const { text, folder, date, flags } of samples) {
      if (written++ === count) break;
      const time = new Date(date.getTime() - month * MONTH);
      const own = text
        .replace(IDS, (header) => header.replaceAll("@", `.${month}@`))
        .replace(/^Date:.*/m, `Date: ${time.toUTCString()}`);
      const letters = [
        flags.includes("\\Flagged") && month === 0 ? "F" : "",
        month || flags.includes("\\Seen") ? "S" : "",
      ];
      put(folder === "INBOX" ? maildir : join(maildir, `.${folder}`), own, time, written, letters.join(""));
    }
  }
  execFileSync("chown", ["-R", "mail:mail", join(maildir, "..")]);
}

function put(folder: string, text: string, time: Date, number: number, flags: string): void {
  for (const name of ["cur", "new", "tmp"]) mkdirSync(join(folder, name), { recursive: true });
  const seconds = Math.floor(time.getTime() / 1000);
  const path = join(folder, "cur", `${seconds}.M${number}P1.years,S=${text.length}:2,${flags}`);
  writeFileSync(path, text, "latin1");
  utimesSync(path, seconds, seconds);
}
