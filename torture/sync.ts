import { createHash } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { FolderRole } from "../src/common/records/accounts";
import type { MessageSummary } from "../src/common/records/messages";
import { MailDb } from "../src/core/mailDb";
import { enqueueSend } from "../src/providers/imap/enqueueSend";
import { CHECKPOINT_THREAD } from "../test/fixtures/checkpointThread";
import { randomFrom } from "../test/fixtures/random";
import { TestWorker } from "../test/fixtures/syncWorker";
import { FlakyRelay } from "../test/servers/flakyRelay";
import { SERVER_KINDS, type ServerKind } from "../test/servers/kinds";
import { type MailServers, type MailUser, startMailServers } from "../test/servers/mailServers";
import { readMailbox } from "../test/servers/readMailbox";
import { StubbornServer } from "../test/servers/stubbornServer";
import { OtherProgram, rebuild, renumber } from "./lib/otherProgram";

const FOLDERS = { inbox: "INBOX", archive: "Archive", trash: "Trash", spam: "Junk" } as const;
type Place = keyof typeof FOLDERS;
const PLACES = Object.keys(FOLDERS) as Place[];
const FIRST_MAILS = 60;
/** The probability that a chunk of data causes the connection to drop. */
const RISK = 0.03;
/** The probability that the server refuses a command that it can refuse. */
const REFUSED = 0.015;
const REFUSABLE = /^(UID (MOVE|COPY|STORE|EXPUNGE|SEARCH|FETCH)|EXPUNGE|SELECT|LIST) /;
const QUIET_TIMEOUT_MS = 120_000;

interface Options {
  rounds?: number;
  seed?: number;
  server?: ServerKind;
}

/** Where a message must end up, given what the user did to it. */
interface Expected {
  place: Place | "deleted";
  flagged: boolean;
  /** The user's phone changed it too, so the last change wins. */
  isShared: boolean;
  /** The services must see it. */
  isNews: boolean;
  isLabelled?: boolean;
}

/**
 * A user organises and writes mail over connections that keep dropping, with a server that refuses commands
 * and renumbers folders. Their phone works on the same mailbox, and now and then the program is killed. Once
 * everything has settled, the store and the server must match each other and the user's actions exactly.
 */
export async function run({ rounds = 300, seed = 1, server = "dovecot" }: Options = {}) {
  if (!(server in SERVER_KINDS))
    throw new Error(`--server is one of ${Object.keys(SERVER_KINDS).join(", ")}`);
  const random = randomFrom(seed);
  const servers = await startMailServers(SERVER_KINDS[server]);
  // Work left over from a killed program fails because its database is closed.
  process.on("unhandledRejection", (error) => {
    if (!/database connection is not open/.test(String(error))) throw error;
  });
  const folder = mkdtempSync(join(tmpdir(), "sync-torture-"));
  try {
    const person = await Person.sitDown(servers, random, join(folder, "mail.db"), server);
    for (let round = 0; round < rounds; round++) await person.doSomething(round);
    const faults = await person.settle();
    for (const fault of faults) console.error(fault);
    return { rounds, lost: faults.length, seed, server, ...person.report() };
  } finally {
    await servers.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}

class Person {
  private readonly expected = new Map<string, Expected>();
  private readonly written: string[] = [];
  /** How often each message was sent with the program receiving the confirmation. */
  private readonly knownSends = new Map<string, number>();
  /** Subjects of the new mail that the services have seen. */
  private readonly told = new Set<string>();
  private received = 0;
  private kills = 0;
  private renumberings = 0;
  private test: TestWorker;
  private readonly labelId: string;
  /** The inbox's UIDVALIDITY before it was renumbered. */
  private renumberedInbox: number | null | undefined;

  private constructor(
    private readonly servers: MailServers,
    private readonly random: () => number,
    private readonly path: string,
    private readonly kind: ServerKind,
    private readonly user: MailUser,
    private readonly reader: MailUser,
    private readonly server: StubbornServer,
    private readonly relays: { imap: FlakyRelay; smtp: FlakyRelay },
    private readonly phone: OtherProgram,
  ) {
    this.test = this.startProgram();
    this.labelId = this.test.db.labels.create("Later").id;
  }

  static async sitDown(
    servers: MailServers,
    random: () => number,
    path: string,
    kind: ServerKind,
  ): Promise<Person> {
    const [user, reader] = [servers.addUser("person"), servers.addUser("reader")];
    const server = await new StubbornServer(servers.ports.imap).start();
    server.tellsUids = kind !== "old";
    const relays = {
      imap: await new FlakyRelay(server.port, RISK, random).start(),
      smtp: await new FlakyRelay(servers.ports.submission, RISK, random).start(),
    };
    const phone = new OtherProgram(servers, user, random);
    const person = new Person(servers, random, path, kind, user, reader, server, relays, phone);
    for (let i = 0; i < FIRST_MAILS; i++) await person.receive();
    person.setQuiet(true);
    await person.test.worker.start();
    person.setQuiet(false);
    return person;
  }

  private startProgram(): TestWorker {
    const test = new TestWorker(this.servers, this.user, {
      db: new MailDb(this.path, { checkpointThread: CHECKPOINT_THREAD }),
      imap: this.relays.imap.port,
      smtp: this.relays.smtp.port,
      pollIntervalMs: 1000,
      events: {
        onInboxArrivals: async (_, mail) => {
          // The services take their time, and a kill may come meanwhile.
          await pause(this.random() * 30);
          if (test === this.test) for (const { subject } of mail) this.told.add(subject);
        },
      },
    });
    const send = test.provider.send.bind(test.provider);
    test.provider.send = async (raw, ...rest) => {
      const result = await send(raw, ...rest);
      const subject = subjectOf(Buffer.from(raw).toString());
      // A program that was killed meanwhile never received the reply.
      if (test === this.test) this.knownSends.set(subject, (this.knownSends.get(subject) ?? 0) + 1);
      return result;
    };
    return test;
  }

  private setQuiet(isQuiet: boolean): void {
    for (const relay of Object.values(this.relays)) relay.isQuiet = isQuiet;
    this.server.refuses = (command) => !isQuiet && REFUSABLE.test(command) && this.random() < REFUSED;
  }

  async doSomething(round: number): Promise<void> {
    const dice = this.random();
    if (dice < 0.1) await this.receive();
    else if (dice < 0.2) await this.write(`letter-${round}`);
    else if (dice < 0.3) await this.pickUpPhone();
    else if (dice < 0.32) await this.renumberOne();
    else if (dice < 0.34) this.kill();
    else this.tidy();
    void this.test.worker.replayOutbox();
    if (this.random() < 0.1) void this.test.worker.wake();
    if (this.random() < 0.3) this.test.dueNow();
    await pause(this.random() * 60);
  }

  private anyPlace(): Place {
    return PLACES[Math.floor(this.random() * PLACES.length)] ?? "inbox";
  }

  private async pickUpPhone(): Promise<void> {
    const subject = await this.phone.touch(FOLDERS[this.anyPlace()], Object.values(FOLDERS));
    const expected = this.expected.get(subject ?? "");
    if (expected) expected.isShared = true;
  }

  private async renumberOne(): Promise<void> {
    const place = this.anyPlace();
    const isCyrus = this.kind === "cyrus";
    // Cyrus renumbers only a folder that is deleted and created again, which an inbox can't be.
    if (isCyrus && place === "inbox") return;
    if (place === "inbox") {
      this.renumberedInbox = this.test.folder("inbox").uidValidity;
      for (const [subject, expected] of this.expected) expected.isNews &&= this.told.has(subject);
    }
    await this.server.takeDown(() => (isCyrus ? rebuild : renumber)(this.servers, this.user, FOLDERS[place]));
    this.renumberings++;
  }

  /** Until the program has resynced a renumbered inbox, it can't always tell which mail is new. */
  private get knowsNews(): boolean {
    const { syncCursor, uidValidity } = this.test.folder("inbox");
    return syncCursor !== null && uidValidity !== this.renumberedInbox;
  }

  /** Simulates a kill by the system: work that is still running can no longer store anything. */
  private kill(): void {
    const killed = this.test;
    killed.db.close();
    void killed.worker.stop().catch(() => {});
    this.kills++;
    this.test = this.startProgram();
    void this.test.worker.start();
  }

  private async receive(): Promise<void> {
    const subject = `mail-${this.received++}`;
    const isNews = this.received > FIRST_MAILS && this.knowsNews;
    this.expected.set(subject, { place: "inbox", flagged: false, isShared: false, isNews });
    await this.servers.deliver(this.user, rawMail(subject, "friend@example.net", this.user.email));
  }

  private async write(subject: string): Promise<void> {
    const { db, user } = this.test;
    const sendId = createHash("md5").update(subject).digest("hex");
    const mark = `X-Nuvelo-Send-Id: ${sendId}\r\n`;
    const photo = this.random() < 0.3 ? "x".repeat(998).concat("\r\n").repeat(400) : "";
    const raw = Buffer.from(rawMail(subject, user.email, this.reader.email, mark) + photo);
    const messageId = `${subject}@example.net`;
    const envelope = { from: user.email, to: [this.reader.email], messageId };
    const parts = [{ raw, envelope }];
    const nothing = { sentRaw: null, draftId: null, remoteDraftId: null };
    await enqueueSend(db, { accountId: "me", parts, messageId, sendId, ...nothing });
    this.written.push(subject);
  }

  private tidy(): void {
    const message = this.anyMessage();
    const expected = message && this.expected.get(message.subject);
    // After the phone has moved a mail, its old row can still be listed when the new one is deleted.
    if (!expected || expected.place === "deleted") return;
    expected.isNews &&= this.told.has(message.subject);
    const dice = this.random();
    if (dice < 0.1) {
      this.test.deleteForGood(message);
      expected.place = "deleted";
    } else if (dice < 0.4) {
      this.test.flag(message);
      expected.flagged = true;
    } else if (dice < 0.5) {
      this.test.db.labels.apply([message.id], [this.labelId]);
      expected.isLabelled = true;
    } else {
      const place = this.anyPlace();
      if (place === expected.place) return;
      this.test.move(message, place);
      expected.place = place;
    }
  }

  private anyMessage(): MessageSummary | undefined {
    const visible = PLACES.flatMap((place) => this.test.list(place));
    return visible[Math.floor(this.random() * visible.length)];
  }

  /** Lets everything settle and returns the remaining faults. */
  async settle(): Promise<string[]> {
    const { db, worker } = this.test;
    this.setQuiet(true);
    await worker.wake();
    const end = Date.now() + QUIET_TIMEOUT_MS;
    while (db.countOutbox("me") > 0 && Date.now() < end) {
      this.test.dueNow();
      await worker.finishOutbox();
      await pause(100);
    }
    for (const role of [...PLACES, "sent"] as FolderRole[]) {
      await worker.syncFolderById(this.test.folder(role).id);
    }
    const waiting = db.listOutbox("me").map(({ kind, lastError }) => `still waiting: ${kind}, ${lastError}`);
    const faults = [...waiting, ...(await this.checkPlaces()), ...(await this.checkLetters())];
    await this.test.close();
    for (const each of [...Object.values(this.relays), this.server]) each.close();
    return faults;
  }

  private async checkPlaces(): Promise<string[]> {
    const faults: string[] = [];
    const left = new Map(this.expected);
    for (const place of PLACES) {
      const held = new Map(this.test.list(place).map((message) => [message.remoteId, message]));
      for (const { uid, raw, flags } of await readMailbox(this.servers, this.test.user, FOLDERS[place])) {
        const there = { subject: subjectOf(raw), place, flagged: flags.includes("\\Flagged") };
        const wanted = left.get(there.subject);
        // On servers that move by copying, two clients that move the same message at once duplicate it.
        const mayBeDouble = this.kind === "old" && this.expected.get(there.subject)?.isShared;
        if (!mayBeDouble) {
          faults.push(...faultsThere(there, wanted), ...this.faultsHere(there, held.get(String(uid))));
        }
        left.delete(there.subject);
        held.delete(String(uid));
      }
      for (const { subject } of held.values()) faults.push(`${subject} is held in ${place}, but not there`);
    }
    for (const [subject, { place }] of left) if (place !== "deleted") faults.push(`${subject} is lost`);
    for (const [subject, { isNews, isShared }] of this.expected) {
      if (isNews && !isShared && !this.told.has(subject)) faults.push(`${subject} met no services`);
    }
    return faults;
  }

  private faultsHere({ subject, place, flagged }: OnServer, held: MessageSummary | undefined): string[] {
    if (held?.subject !== subject) return [`${subject} in ${place} is not held here`];
    const expected = this.expected.get(subject);
    const isBare = this.test.db.labels.forMessage(held.id).length === 0;
    if (expected?.isLabelled && !expected.isShared && isBare) return [`${subject} has lost its label`];
    return held.flags.flagged === flagged ? [] : [`${subject} differs in its flag`];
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
      breaks: this.relays.imap.breaks + this.relays.smtp.breaks,
      refusals: this.server.refusals,
      renumberings: this.renumberings,
      kills: this.kills,
      letters: this.written.length,
      // The server accepted a message but its reply was lost; with SMTP, resending is the only option.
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
  if (wanted.isShared) return [];
  if (wanted.place !== place) return [`${subject} is in ${place}, not ${wanted.place}`];
  return wanted.flagged === flagged ? [] : [`${subject} has lost a flag`];
}

function rawMail(subject: string, from: string, to: string, more = ""): string {
  return `From: ${from}\r\nTo: ${to}\r\nSubject: ${subject}\r\nMessage-ID: <${subject}@example.net>\r\n${more}\r\nHello\r\n`;
}

const subjectOf = (raw: string) => /^Subject: (.*)\r$/m.exec(raw)?.[1] ?? "";
