import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { FolderRole } from "../src/common/records/accounts";
import type { MessageSummary } from "../src/common/records/messages";
import { enqueueSend } from "../src/providers/imap/enqueueSend";
import { randomFrom } from "../test/fixtures/random";
import { TestWorker } from "../test/fixtures/syncWorker";
import { BadLine } from "../test/servers/badLine";
import { type MailServers, type MailUser, startMailServers } from "../test/servers/mailServers";
import { readMailbox } from "../test/servers/readMailbox";

const FOLDERS = { inbox: "INBOX", archive: "Archive", trash: "Trash", spam: "Junk" } as const;
type Place = keyof typeof FOLDERS;
const PLACES = Object.keys(FOLDERS) as Place[];
const FIRST_MAILS = 60;
/** How likely each piece of traffic ends the connection. */
const RISK = 0.1;
const QUIET_LIMIT_MS = 120_000;

interface Options {
  rounds?: number;
  seed?: number;
  /** Against a server that moves only by copying, names no new UIDs and counts no changes. */
  old?: boolean;
}
const OLD_SERVER = "IMAP4rev1 LITERAL+ IDLE NAMESPACE SPECIAL-USE AUTH=PLAIN";

/** Where a message must be in the end, by what the person did to it. */
interface Expected {
  place: Place | "deleted";
  flagged: boolean;
  seen: boolean;
}

/**
 * Somebody tidies their mail and writes some over connections that keep breaking. Once the line is
 * quiet, the store and the server must hold the same, and just what that person did.
 */
export async function run({ rounds = 300, seed = 1, old = false }: Options = {}) {
  const random = randomFrom(seed);
  const servers = await startMailServers(old ? { capabilities: OLD_SERVER } : {});
  try {
    const person = await Person.sitDown(servers, random);
    for (let round = 0; round < rounds; round++) await person.doSomething(round);
    const faults = await person.settle();
    for (const fault of faults) console.error(fault);
    return { rounds, lost: faults.length, seed, ...person.report() };
  } finally {
    await servers.stop();
  }
}

class Person {
  private readonly expected = new Map<string, Expected>();
  private readonly written: string[] = [];
  /** How often a message was sent and the program knew it. */
  private readonly knownSends = new Map<string, number>();
  private received = 0;

  private constructor(
    private readonly servers: MailServers,
    private readonly random: () => number,
    private readonly reader: MailUser,
    private readonly lines: BadLine[],
    private readonly test: TestWorker,
  ) {
    const send = test.provider.send.bind(test.provider);
    test.provider.send = async (raw, envelope) => {
      const result = await send(raw, envelope);
      const subject = /^Subject: (.*)\r$/m.exec(Buffer.from(raw).toString())?.[1] ?? "";
      this.knownSends.set(subject, (this.knownSends.get(subject) ?? 0) + 1);
      return result;
    };
  }

  static async sitDown(servers: MailServers, random: () => number): Promise<Person> {
    const [user, reader] = [servers.addUser("person"), servers.addUser("reader")];
    const imap = await BadLine.to(servers.ports.imap, RISK, random);
    const smtp = await BadLine.to(servers.ports.submission, RISK, random);
    const test = new TestWorker(servers, user, { imap: imap.port, smtp: smtp.port, pollIntervalMs: 1000 });
    const person = new Person(servers, random, reader, [imap, smtp], test);
    for (let i = 0; i < FIRST_MAILS; i++) await person.receive();
    for (const line of person.lines) line.isQuiet = true;
    await test.worker.start();
    for (const line of person.lines) line.isQuiet = false;
    return person;
  }

  async doSomething(round: number): Promise<void> {
    const dice = this.random();
    if (dice < 0.1) await this.receive();
    else if (dice < 0.2) this.write(`letter-${round}`);
    else this.tidy();
    void this.test.worker.replayOutbox();
    if (this.random() < 0.1) void this.test.worker.wake();
    if (this.random() < 0.3) this.test.dueNow();
    await pause(this.random() * 60);
  }

  private async receive(): Promise<void> {
    const subject = `mail-${this.received++}`;
    this.expected.set(subject, { place: "inbox", flagged: false, seen: false });
    await this.servers.deliver(this.test.user, rawMail(subject, "friend@example.net", this.test.user.email));
  }

  private write(subject: string): void {
    const { db, user } = this.test;
    const sendId = createHash("md5").update(subject).digest("hex");
    const mark = `X-Nuvelo-Send-Id: ${sendId}\r\n`;
    const raw = Buffer.from(rawMail(subject, user.email, this.reader.email, mark));
    const messageId = `${subject}@example.net`;
    const envelope = { from: user.email, to: [this.reader.email], messageId };
    const parts = [{ raw, envelope }];
    const nothing = { sentRaw: null, draftId: null, remoteDraftId: null };
    enqueueSend(db, { accountId: "me", parts, messageId, sendId, ...nothing });
    this.written.push(subject);
  }

  private tidy(): void {
    const message = this.anyMessage();
    const expected = message && this.expected.get(message.subject);
    if (!expected) return;
    const dice = this.random();
    if (dice < 0.1) {
      this.test.deleteForGood(message);
      expected.place = "deleted";
    } else if (dice < 0.4) {
      this.test.flag(message);
      expected.flagged = true;
    } else {
      const place = PLACES[Math.floor(this.random() * PLACES.length)] ?? "inbox";
      if (place === expected.place) return;
      this.test.move(message, place);
      expected.place = place;
    }
  }

  private anyMessage(): MessageSummary | undefined {
    const visible = PLACES.flatMap((place) => this.test.list(place));
    return visible[Math.floor(this.random() * visible.length)];
  }

  /** Lets everything come to rest and answers what is wrong then. */
  async settle(): Promise<string[]> {
    const { db, worker } = this.test;
    for (const line of this.lines) line.isQuiet = true;
    await worker.wake();
    const end = Date.now() + QUIET_LIMIT_MS;
    while (db.countOutbox("me") > 0 && Date.now() < end) {
      this.test.dueNow();
      await worker.replayOutbox();
      await pause(100);
    }
    for (const role of [...PLACES, "sent"] as FolderRole[]) {
      await worker.syncFolderById(this.test.folder(role).id);
    }
    const waiting = db.listOutbox("me").map(({ kind, lastError }) => `still waiting: ${kind}, ${lastError}`);
    const faults = [...waiting, ...(await this.checkPlaces()), ...(await this.checkLetters())];
    await this.test.close();
    for (const line of this.lines) line.close();
    return faults;
  }

  private async checkPlaces(): Promise<string[]> {
    const faults: string[] = [];
    const left = new Map(this.expected);
    for (const place of PLACES) {
      const held = new Map(this.test.list(place).map((message) => [message.remoteId, message]));
      for (const { uid, raw, flags } of await readMailbox(this.servers, this.test.user, FOLDERS[place])) {
        const there = { subject: subjectOf(raw), place, flagged: flags.includes("\\Flagged") };
        faults.push(...faultsThere(there, left.get(there.subject)));
        faults.push(...faultsHere(there, held.get(String(uid))));
        left.delete(there.subject);
        held.delete(String(uid));
      }
      for (const { subject } of held.values()) faults.push(`${subject} is held in ${place}, but not there`);
    }
    for (const [subject, { place }] of left) if (place !== "deleted") faults.push(`${subject} is lost`);
    return faults;
  }

  private async checkLetters(): Promise<string[]> {
    const arrived = new Set(
      (await readMailbox(this.servers, this.reader, "INBOX")).map(({ raw }) => subjectOf(raw)),
    );
    const filed = (await readMailbox(this.servers, this.test.user, "Sent")).map(({ raw }) => subjectOf(raw));
    const faults: string[] = [];
    for (const subject of this.written) {
      const copies = filed.filter((each) => each === subject).length;
      if (!arrived.has(subject)) faults.push(`${subject} never arrived`);
      if (copies !== 1) faults.push(`${subject} is ${copies} times in Sent`);
      if ((this.knownSends.get(subject) ?? 0) > 1) faults.push(`${subject} was sent again`);
    }
    return faults;
  }

  report() {
    const log = readFileSync(join(this.servers.info.folder, "postfix.log"), "utf8");
    const taken = log.match(/message-id=<letter-\d+@/g)?.length ?? 0;
    const known = [...this.knownSends.values()].reduce((sum, times) => sum + times, 0);
    return {
      breaks: this.lines.reduce((sum, { breaks }) => sum + breaks, 0),
      letters: this.written.length,
      // The server took a message and its answer was cut off: SMTP then knows no way but sending it again.
      unansweredSends: taken - known,
    };
  }
}

/** A message as the server has it. */
interface OnServer {
  subject: string;
  place: Place;
  flagged: boolean;
}

function faultsThere({ subject, place, flagged }: OnServer, wanted: Expected | undefined): string[] {
  if (!wanted) return [`${subject} is on the server twice, once in ${place}`];
  if (wanted.place !== place) return [`${subject} is in ${place}, not ${wanted.place}`];
  return wanted.flagged === flagged ? [] : [`${subject} has lost a flag`];
}

function faultsHere({ subject, place, flagged }: OnServer, held: MessageSummary | undefined): string[] {
  if (held?.subject !== subject) return [`${subject} in ${place} is not held here`];
  return held.flags.flagged === flagged ? [] : [`${subject} differs in its flag`];
}

function rawMail(subject: string, from: string, to: string, more = ""): string {
  return `From: ${from}\r\nTo: ${to}\r\nSubject: ${subject}\r\nMessage-ID: <${subject}@example.net>\r\n${more}\r\nHello\r\n`;
}

const subjectOf = (raw: string) => /^Subject: (.*)\r$/m.exec(raw)?.[1] ?? "";
