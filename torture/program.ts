import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { EventMap } from "../src/bridge/contract";
import { DEFAULT_SETTINGS } from "../src/common/records/settings";
import { ManageSieveClient } from "../src/services/serverFilter/manageSieveClient";
import { eventually } from "../test/fixtures/eventually";
import { randomFrom } from "../test/fixtures/random";
import { FlakyRelay } from "../test/servers/flakyRelay";
import { type MailServers, startMailServers } from "../test/servers/mailServers";
import { aCard, Radicale } from "../test/servers/radicale";
import { Arrivals } from "./lib/arrivals";
import { Keeper } from "./lib/keeper";
import { KillableProgram, Killed, serveProgram } from "./lib/killableProgram";
import { LEAVING_MS, LetterWriter } from "./lib/letterWriter";
import { MakersService } from "./lib/makersService";

const MAILS = 12;
/** After this many rounds, everything is left to settle and is then checked. */
const DAY_ROUNDS = 30;
/** The probability that a chunk of data causes the connection to drop. */
const RISK = 0.03;
const QUIET_TIMEOUT_MS = 60_000;
/** How many other actions run alongside a letter. */
const PROGRAMS = 3;

interface Places {
  folder: string;
  service: string;
  sieve: number;
}

/** The entry point of the process that gets killed. */
export function serve({ folder, service, sieve }: Places): void {
  serveProgram(
    {
      folder,
      testOverrides: {
        sieve: { host: "localhost", port: sieve, security: "starttls" },
        fallbackPollMs: 1000,
      },
      deps: { testSavePath: join(folder, "contacts.vcf") },
    },
    {
      trackingServiceUrl: service,
      undoSendSeconds: 1,
      ai: { ...DEFAULT_SETTINGS.ai, gatewayUrl: service },
    },
  );
}

/**
 * A user writes letters and changes every kind of stored data over connections that keep dropping, while the
 * program is killed repeatedly and its disk fills up. Their phone edits the same address book. Everything
 * that the program has confirmed must be there after each start, and in the end the servers must have exactly
 * that.
 */
export async function run({ rounds = 120, seed = Date.now() % 1_000_000 } = {}) {
  const random = randomFrom(seed);
  const folder = mkdtempSync(join(tmpdir(), "program-torture-"));
  const servers = await startMailServers();
  const person = await Person.sitDown(servers, folder, random);
  const faults: string[] = [];
  let played = 0;
  try {
    while (played < rounds && faults.length === 0) {
      played++;
      faults.push(...(await person.live()));
      if (played % DAY_ROUNDS === 0 || played === rounds) faults.push(...(await person.endOfDay()));
    }
    for (const fault of faults) console.error(fault);
    if (faults.length > 0) console.error(`Its data is kept in ${folder}`);
    return { rounds: played, lost: faults.length, seed, ...person.figures() };
  } finally {
    await person.leave();
    await servers.stop();
    if (faults.length === 0) rmSync(folder, { recursive: true, force: true });
  }
}

class Person {
  private readonly keeper: Keeper;
  private readonly arrivals: Arrivals;
  /** The cards that the phone has put on the server. */
  private readonly cards = new Map<string, string>();
  /** Reports that the program has accepted. */
  private readonly reports: string[] = [];
  /** Failures that no injected fault explains. */
  private readonly strange: string[] = [];
  private program: KillableProgram;
  private accountId = "";
  private kills = 0;
  private fullDisks = 0;

  private constructor(
    private readonly servers: MailServers,
    private readonly radicale: Radicale,
    private readonly service: MakersService,
    private readonly relays: Record<"imap" | "smtp" | "sieve" | "dav", FlakyRelay>,
    private readonly letters: LetterWriter,
    private readonly folder: string,
    private readonly random: () => number,
  ) {
    this.keeper = new Keeper(random);
    this.arrivals = new Arrivals(servers, radicale.user, random);
    this.program = this.startProgram();
  }

  static async sitDown(servers: MailServers, folder: string, random: () => number): Promise<Person> {
    const radicale = await Radicale.start();
    const { ports } = servers;
    const relayTo = (port: number) => new FlakyRelay(port, RISK, random).start();
    const relays = {
      imap: await relayTo(ports.imap),
      smtp: await relayTo(ports.submission),
      sieve: await relayTo(ports.sieve),
      dav: await relayTo(radicale.port),
    };
    const readers = [servers.addUser("reader"), servers.addUser("other")] as const;
    const letters = new LetterWriter(servers, radicale.user, readers, random);
    const service = await new MakersService(random).start();
    const person = new Person(servers, radicale, service, relays, letters, folder, random);
    await person.setUp();
    return person;
  }

  private startProgram(): KillableProgram {
    const places = { folder: this.folder, service: this.service.url, sieve: this.relays.sieve.port };
    const env = { NODE_EXTRA_CA_CERTS: this.servers.caPath };
    const program = new KillableProgram(import.meta.url, this.folder, [places], env);
    program.onEvent = (name, payload) => {
      if (name === "send:failed") this.letters.sendFailed((payload as EventMap["send:failed"]).draftId);
    };
    return program;
  }

  private async setUp(): Promise<void> {
    const { user } = this.radicale;
    for (let n = 0; n < MAILS; n++) {
      await this.servers.deliver(user, `From: friend@example.net\r\nSubject: mail-${n}\r\n\r\nHello\r\n`);
    }
    this.setQuiet(true);
    const server = { host: "127.0.0.1", secure: false };
    const { id } = await this.program.ask("accounts", "add", {
      ...user,
      provider: "imap",
      imap: { ...server, port: this.relays.imap.port },
      smtp: { ...server, port: this.relays.smtp.port },
    });
    this.accountId = id;
    await eventually(async () => (await this.keeper.mail(this.program)).length === MAILS);
    await this.program.ask("labels", "create", "Later");
    await this.arrivals.setUp(this.program);
    await this.program.ask("contacts", "setServerUrl", id, `http://127.0.0.1:${this.relays.dav.port}/`);
    this.setQuiet(false);
  }

  private setQuiet(isQuiet: boolean): void {
    for (const each of [...Object.values(this.relays), this.service]) each.isQuiet = isQuiet;
  }

  /** Does several things at once, usually without an injected fault. */
  async live(): Promise<string[]> {
    const others = [
      ...this.keeper.habits,
      (program: KillableProgram) => this.report(program),
      (program: KillableProgram) => program.ask("contacts", "syncNow"),
      () => this.usePhone(),
      () => this.arrivals.receive(),
    ];
    const chosen = Array.from({ length: PROGRAMS }, () => {
      const [habit] = others.splice(Math.floor(this.random() * others.length), 1);
      return habit!(this.program);
    });
    const writing = this.letters.doSomething(this.program, this.accountId);
    const doings = Promise.all(
      [writing, ...chosen].map((doing) => doing.catch((error) => this.shrug(error))),
    );
    const dice = this.random();
    if (dice < 0.3) {
      await pause(this.random() * 300);
      const faults = await this.kill();
      await doings;
      return [...faults, ...this.strange.splice(0)];
    }
    if (dice < 0.4) await this.fillDisk();
    await doings;
    await pause(this.random() * 200);
    return this.strange.splice(0);
  }

  private shrug(error: unknown): void {
    const isExplained = error instanceof Killed || /disk is full|letter-on-its-way/.test(String(error));
    if (!isExplained) this.strange.push(String(error));
  }

  private async kill(): Promise<string[]> {
    this.letters.programKilled();
    await this.program.kill();
    this.kills++;
    this.program = this.startProgram();
    return this.keeper.faults(this.program);
  }

  private async fillDisk(): Promise<void> {
    this.fullDisks++;
    await this.program.setDiskFull(true);
    await pause(this.random() * 500);
    await this.program.setDiskFull(false);
  }

  private async report(program: KillableProgram): Promise<void> {
    const text = `report ${this.keeper.next()}`;
    const nothing = { email: null, diagnosticsToken: null, screenshotToken: null };
    const result = await program.ask("reports", "submit", { text, context: "settings", ...nothing });
    if (result.state === "error") this.strange.push(`${text} is refused: ${result.code}`);
    else this.reports.push(text);
  }

  private async usePhone(): Promise<void> {
    const uid = `friend-${Math.floor(this.random() * 3)}`;
    if (this.cards.has(uid) && this.random() < 0.3) {
      await this.radicale.delete(uid);
      this.cards.delete(uid);
    } else {
      const name = this.keeper.next();
      await this.radicale.put(uid, aCard(uid, name, `${uid}@x.org`));
      this.cards.set(uid, name);
    }
  }

  /** Restarts, lets everything settle, and returns the remaining faults. */
  async endOfDay(): Promise<string[]> {
    this.setQuiet(true);
    await this.kill();
    await pause(LEAVING_MS);
    await this.letters.sendAgain(this.program);
    const faults = await this.restingFaults();
    this.setQuiet(false);
    return faults;
  }

  private async restingFaults(): Promise<string[]> {
    const end = Date.now() + QUIET_TIMEOUT_MS;
    for (;;) {
      await this.program.ask("sync", "now");
      await this.program.ask("contacts", "syncNow");
      const faults = [
        ...(await this.keeper.faults(this.program)),
        ...(await this.letters.faults(this.program)),
        ...(await this.arrivals.faults(this.program)),
        ...(await this.serverFaults()),
      ];
      if (faults.length === 0 || Date.now() > end) return faults;
      await pause(1000);
    }
  }

  private async serverFaults(): Promise<string[]> {
    const synced = (await this.keeper.contacts(this.program)).filter(([email]) => email.startsWith("friend"));
    const cards = [...this.cards].map(([uid, name]) => [`${uid}@x.org`, name]);
    const { entries } = await this.program.ask("blocking", "list");
    const received = this.service.reports;
    const { pending } = await this.program.ask("reports", "status");
    const tracked = await this.program.ask("tracking", "list");
    const tokens = tracked.flatMap(({ recipients }) => recipients.map(({ token }) => token));
    return [
      ...differences("the address book", synced.map(String), cards.map(String)),
      ...differences(
        "the server's filter",
        await this.filteredSenders(),
        entries.map(({ pattern }) => pattern),
      ),
      ...pending.map(({ preview }) => `${preview} still waits`),
      ...this.reports.filter((text) => !received.includes(text)).map((text) => `${text} is lost`),
      ...tokens.filter((token) => !this.service.tokens.has(token)).map(() => "a letter can't be tracked"),
    ];
  }

  private async filteredSenders(): Promise<string[]> {
    const { email, password } = this.radicale.user;
    const port = this.servers.ports.sieve;
    const client = new ManageSieveClient({ host: "127.0.0.1", port, security: "none", timeoutMs: 5000 });
    await client.connect();
    await client.authenticatePlain(email, password);
    const scripts = await client.listScripts();
    const active = scripts.find((script) => script.active);
    const script = active ? await client.command(`GETSCRIPT "${active.name}"`) : { lines: [] };
    await client.logout();
    return [...new Set(script.lines.join().match(/[\w-]+@bad\.example/g))];
  }

  figures() {
    const { reports } = this.service;
    return {
      kills: this.kills,
      breaks: Object.values(this.relays).reduce((sum, { breaks }) => sum + breaks, 0),
      fullDisks: this.fullDisks,
      letters: this.letters.count,
      lettersSentAgain: this.letters.sentAgain,
      // A program that was killed before the reply arrived can't know that the server has the data.
      unanswered: { letters: this.letters.answersLost, reports: reports.length - new Set(reports).size },
    };
  }

  async leave(): Promise<void> {
    await this.program.kill();
    await this.radicale.stop();
    for (const each of [...Object.values(this.relays), this.service]) each.close();
  }
}

function differences(what: string, found: string[], wanted: string[]): string[] {
  const [has, needs] = [found, wanted].map((list) => [...list].sort().join("; "));
  return has === needs ? [] : [`${what} has "${has}", not "${needs}"`];
}
