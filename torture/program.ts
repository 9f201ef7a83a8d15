import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { EventMap } from "../src/bridge/contract";
import type { MessageSummary } from "../src/common/records/messages";
import { DEFAULT_SETTINGS } from "../src/common/records/settings";
import { ManageSieveClient } from "../src/services/serverFilter/manageSieveClient";
import { eventually } from "../test/fixtures/eventually";
import { randomFrom } from "../test/fixtures/random";
import { BadLine } from "../test/servers/badLine";
import { type MailServers, startMailServers } from "../test/servers/mailServers";
import { aCard, Radicale } from "../test/servers/radicale";
import { KillableProgram, Killed, serveProgram } from "./lib/killableProgram";
import { LEAVING_MS, LetterWriter } from "./lib/letterWriter";
import { MakersService } from "./lib/makersService";
import { Relied } from "./lib/relied";

const MAILS = 12;
const DAY_ROUNDS = 30;
/** How likely each piece of traffic ends the connection. */
const RISK = 0.03;
const QUIET_LIMIT_MS = 60_000;
const AT_ONCE = 3;
const FAR = "2099-01-01T00:00:00.000Z";

interface Places {
  folder: string;
  service: string;
  sieve: number;
}

/** What the process runs that gets killed. */
export function serve({ folder, service, sieve }: Places): void {
  serveProgram(
    {
      folder,
      tuning: { sieve: { host: "localhost", port: sieve, security: "starttls" }, fallbackPollMs: 1000 },
      deps: { savePath: join(folder, "contacts.vcf") },
    },
    {
      trackingServiceUrl: service,
      undoSendSeconds: 1,
      ai: { ...DEFAULT_SETTINGS.ai, gatewayUrl: service },
    },
  );
}

/**
 * Somebody writes letters and changes everything that can be kept, over lines that keep breaking, while the program is
 * killed again and again and its disk fills up; their phone works on the same address book. What the program has
 * confirmed must be there after each start, and in the end the servers must have just that.
 */
export async function run({ rounds = 120, seed = Date.now() % 1_000_000 } = {}) {
  const random = randomFrom(seed);
  const folder = mkdtempSync(join(tmpdir(), "program-torture-"));
  const servers = await startMailServers();
  const person = await Person.sitDown(servers, folder, random);
  const faults: string[] = [];
  try {
    for (let round = 1; round <= rounds && faults.length === 0; round++) {
      faults.push(...(await person.live()));
      if (round % DAY_ROUNDS === 0 || round === rounds) faults.push(...(await person.endOfDay()));
    }
    for (const fault of faults) console.error(fault);
    if (faults.length > 0) console.error(`What is left of it lies in ${folder}`);
    return { rounds, lost: faults.length, seed, ...person.figures() };
  } finally {
    await person.leave();
    await servers.stop();
    if (faults.length === 0) rmSync(folder, { recursive: true, force: true });
  }
}

/** What somebody does with one kind of thing. */
type Habit = () => Promise<unknown>;

class Person {
  private readonly kept = new Relied();
  /** The cards that the phone has put on the server. */
  private readonly cards = new Map<string, string>();
  private readonly reports: string[] = [];
  private readonly habits: Habit[] = [
    () => this.changeSettings(),
    () => this.changeRule(),
    () => this.block(),
    () => this.importContact(),
    () => this.labelMail(),
    () => this.snoozeMail(),
    () => this.sortMail(),
    () => this.changeSignature(),
    () => this.report(),
    () => this.usePhone(),
    () => this.program.ask("contacts", "syncNow"),
  ];
  private program: KillableProgram;
  private accountId = "";
  private labelId = "";
  private kills = 0;
  private fullDisks = 0;
  private changes = 0;

  private constructor(
    private readonly servers: MailServers,
    private readonly radicale: Radicale,
    private readonly service: MakersService,
    private readonly lines: Record<"imap" | "smtp" | "sieve" | "dav", BadLine>,
    private readonly letters: LetterWriter,
    private readonly folder: string,
    private readonly random: () => number,
  ) {
    this.program = this.startProgram();
  }

  static async sitDown(servers: MailServers, folder: string, random: () => number): Promise<Person> {
    const radicale = await Radicale.start();
    const { ports } = servers;
    const lineTo = (port: number) => BadLine.to(port, RISK, random);
    const lines = {
      imap: await lineTo(ports.imap),
      smtp: await lineTo(ports.submission),
      sieve: await lineTo(ports.sieve),
      dav: await lineTo(radicale.port),
    };
    const readers = [servers.addUser("reader"), servers.addUser("other")] as const;
    const letters = new LetterWriter(servers, radicale.user, readers, random);
    const service = await MakersService.start(random);
    const person = new Person(servers, radicale, service, lines, letters, folder, random);
    await person.setUp();
    return person;
  }

  private startProgram(): KillableProgram {
    const places = { folder: this.folder, service: this.service.url, sieve: this.lines.sieve.port };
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
      imap: { ...server, port: this.lines.imap.port },
      smtp: { ...server, port: this.lines.smtp.port },
    });
    this.accountId = id;
    await eventually(async () => (await this.mail()).length === MAILS);
    this.labelId = (await this.program.ask("labels", "create", "Later")).id;
    await this.program.ask("contacts", "setServerUrl", id, `http://127.0.0.1:${this.lines.dav.port}/`);
    this.setQuiet(false);
  }

  private setQuiet(isQuiet: boolean): void {
    for (const each of [...Object.values(this.lines), this.service]) each.isQuiet = isQuiet;
  }

  /** Does several things at once, mostly without an accident. */
  async live(): Promise<string[]> {
    const chosen = this.habits
      .map((habit) => ({ habit, at: this.random() }))
      .sort((one, other) => one.at - other.at)
      .slice(0, AT_ONCE);
    const write = () => this.letters.doSomething(this.program, this.accountId);
    const doings = [write, ...chosen.map(({ habit }) => habit)].map((doing) =>
      doing().catch((error) => this.shrug(error)),
    );
    const dice = this.random();
    if (dice < 0.3) {
      await pause(this.random() * 300);
      return this.kill();
    }
    if (dice < 0.4) await this.fillDisk();
    await Promise.all(doings);
    await pause(this.random() * 200);
    return this.strange.splice(0);
  }

  /** Faults that are none of those that an accident explains. */
  private readonly strange: string[] = [];

  private shrug(error: unknown): void {
    const isExplained = error instanceof Killed || /disk is full|letter-on-its-way/.test(String(error));
    if (!isExplained) this.strange.push(String(error));
  }

  private async kill(): Promise<string[]> {
    this.letters.programKilled();
    await this.program.kill();
    this.kills++;
    this.program = this.startProgram();
    return this.localFaults();
  }

  private async fillDisk(): Promise<void> {
    this.fullDisks++;
    await this.program.setDiskFull(true);
    await pause(this.random() * 500);
    await this.program.setDiskFull(false);
  }

  private any(thing: string): string {
    return `${thing}-${Math.floor(this.random() * 3)}`;
  }

  private next(): string {
    return `change ${++this.changes}`;
  }

  private async changeSettings(): Promise<void> {
    const color = this.next();
    const { compose } = await this.program.ask("settings", "get");
    await this.kept.change("settings", color, () =>
      this.program.ask("settings", "set", { compose: { ...compose, color } }),
    );
  }

  private async changeRule(): Promise<void> {
    const name = this.any("rule");
    const known = (await this.program.ask("rules", "list")).find((rule) => rule.name === name);
    if (known && this.random() < 0.4) {
      return this.kept.change(name, "", () => this.program.ask("rules", "delete", known.id));
    }
    const value = this.next();
    const rule = known ?? {
      ...{ id: "", accountId: null, name, enabled: true, match: "all" as const },
      ...{ actions: [], position: 0, createdAt: "" },
    };
    await this.kept.change(name, value, () =>
      this.program.ask("rules", "save", { ...rule, conditions: [{ field: "subject", value }] }),
    );
  }

  private async block(): Promise<void> {
    const email = `${this.any("blocked")}@bad.example`;
    if (this.kept.possible(email).has("blocked")) {
      return this.kept.change(email, "", () => this.program.ask("blocking", "unblock", email));
    }
    const request = { senders: [{ email, name: "" }], domain: false, deleteExisting: false };
    await this.kept.change(email, "blocked", () => this.program.ask("blocking", "block", request));
  }

  private async importContact(): Promise<void> {
    const [uid, name] = [this.any("own"), this.next()];
    const email = `${uid}@x.org`;
    await this.kept.change(email, name, () =>
      this.program.ask("contacts", "importText", "a.vcf", aCard(uid, name, email)),
    );
  }

  private async labelMail(): Promise<void> {
    const [mail, isOn] = [await this.anyMail(), this.random() < 0.6];
    await this.kept.change(`label of ${mail.subject}`, isOn ? "Later" : "", () =>
      this.program.ask("labels", "apply", [mail.id], isOn ? [this.labelId] : [], isOn ? [] : [this.labelId]),
    );
  }

  private async snoozeMail(): Promise<void> {
    const [mail, isOn] = [await this.anyMail(), this.random() < 0.6];
    await this.kept.change(`sleep of ${mail.subject}`, isOn ? FAR : "", () =>
      isOn
        ? this.program.ask("snooze", "set", [mail.id], FAR)
        : this.program.ask("snooze", "cancel", [mail.id]),
    );
  }

  private async sortMail(): Promise<void> {
    const { id, subject } = await this.anyMail();
    const tab = this.random() < 0.5 ? "social" : "updates";
    await this.kept.change(`tab of ${subject}`, tab, () => this.program.ask("categories", "move", [id], tab));
  }

  private async changeSignature(): Promise<void> {
    const signatureHtml = this.next();
    const [account] = await this.program.ask("accounts", "list");
    const identities = account!.identities.map((identity) => ({ ...identity, signatureHtml }));
    await this.kept.change("signature", signatureHtml, () =>
      this.program.ask("accounts", "update", this.accountId, { identities }),
    );
  }

  private async mail(): Promise<MessageSummary[]> {
    const inbox = { role: "inbox" as const, limit: 500 };
    const awake = await this.program.ask("messages", "list", inbox);
    return [...awake, ...(await this.program.ask("messages", "list", { ...inbox, snoozedOnly: true }))];
  }

  private async anyMail(): Promise<MessageSummary> {
    const mail = await this.mail();
    return mail[Math.floor(this.random() * mail.length)]!;
  }

  private async report(): Promise<void> {
    const text = `report ${this.next()}`;
    const nothing = { email: null, diagnosticsToken: null, screenshotToken: null };
    const result = await this.program.ask("reports", "submit", { text, context: "settings", ...nothing });
    if (result.state === "error") this.strange.push(`${text} is refused: ${result.code}`);
    else this.reports.push(text);
  }

  private async usePhone(): Promise<void> {
    const uid = this.any("friend");
    if (this.cards.has(uid) && this.random() < 0.3) {
      await this.radicale.delete(uid);
      this.cards.delete(uid);
    } else {
      const name = this.next();
      await this.radicale.put(uid, aCard(uid, name, `${uid}@x.org`));
      this.cards.set(uid, name);
    }
  }

  /** What was confirmed is here, each thing once. */
  private async localFaults(): Promise<string[]> {
    const { compose } = await this.program.ask("settings", "get");
    const [account] = await this.program.ask("accounts", "list");
    const rules = await this.program.ask("rules", "list");
    const { entries } = await this.program.ask("blocking", "list");
    const mail = await this.mail();
    return this.kept.faults([
      ["settings", compose.color],
      ["signature", account!.identities[0]!.signatureHtml],
      ...rules.map(({ name, conditions }) => [name, conditions[0]!.value] as const),
      ...entries.map(({ pattern }) => [pattern, "blocked"] as const),
      ...(await this.contacts()).filter(([email]) => email.startsWith("own")),
      ...mail.map(
        ({ subject, labels }) => [`label of ${subject}`, labels.length > 0 ? "Later" : ""] as const,
      ),
      ...mail.map(
        ({ subject, category }) => [`tab of ${subject}`, category === "primary" ? "" : category] as const,
      ),
      ...mail.map(({ subject, snoozedUntil }) => [`sleep of ${subject}`, snoozedUntil ?? ""] as const),
    ]);
  }

  private async contacts(): Promise<(readonly [email: string, name: string])[]> {
    const file = await this.program.ask("contacts", "exportFile");
    const cards = readFileSync(file!.path, "utf8").split("END:VCARD").slice(0, -1);
    const line = (card: string, name: string) =>
      new RegExp(`^${name}[^:]*:(.*)\r$`, "m").exec(card)?.[1] ?? "";
    return cards.map((card) => [line(card, "EMAIL"), line(card, "FN")] as const);
  }

  /** Starts once more, lets everything come to rest, and answers what is still wrong then. */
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
    const end = Date.now() + QUIET_LIMIT_MS;
    for (;;) {
      await this.program.ask("sync", "now");
      await this.program.ask("contacts", "syncNow");
      const faults = [
        ...(await this.localFaults()),
        ...(await this.letters.faults(this.program)),
        ...(await this.serverFaults()),
      ];
      if (faults.length === 0 || Date.now() > end) return faults;
      await pause(1000);
    }
  }

  private async serverFaults(): Promise<string[]> {
    const synced = (await this.contacts()).filter(([email]) => email.startsWith("friend"));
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
    return [...new Set(script.lines.join().match(/blocked-\d@bad\.example/g))];
  }

  figures() {
    const { reports } = this.service;
    return {
      kills: this.kills,
      breaks: Object.values(this.lines).reduce((sum, { breaks }) => sum + breaks, 0),
      fullDisks: this.fullDisks,
      letters: this.letters.count,
      lettersSentAgain: this.letters.sentAgain,
      // Who was killed before the answer came can't know that the server has it.
      unanswered: { letters: this.letters.answersLost, reports: reports.length - new Set(reports).size },
    };
  }

  async leave(): Promise<void> {
    await this.program.kill();
    await this.radicale.stop();
    for (const each of [...Object.values(this.lines), this.service]) each.close();
  }
}

function differences(what: string, found: string[], wanted: string[]): string[] {
  const [has, needs] = [found, wanted].map((list) => [...list].sort().join("; "));
  return has === needs ? [] : [`${what} has "${has}", not "${needs}"`];
}
