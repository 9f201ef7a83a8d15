import { readFileSync } from "node:fs";
import type { MessageSummary } from "../../src/common/records/messages";
import { aCard } from "../../test/servers/radicale";
import type { KillableProgram } from "./killableProgram";
import { Relied } from "./relied";

const FAR = "2099-01-01T00:00:00.000Z";

/** Changes every kind of data that the program stores for its user, and tracks the expected result. */
export class Keeper {
  private readonly relied = new Relied();
  private changes = 0;

  constructor(private readonly random: () => number) {}

  /** Each function changes one kind of data. */
  readonly habits: ((program: KillableProgram) => Promise<unknown>)[] = [
    (program) => this.changeSettings(program),
    (program) => this.changeSignature(program),
    (program) => this.changeRule(program),
    (program) => this.block(program),
    (program) => this.importContact(program),
    (program) => this.labelMail(program),
    (program) => this.snoozeMail(program),
    (program) => this.sortMail(program),
  ];

  private any(thing: string): string {
    return `${thing}-${Math.floor(this.random() * 3)}`;
  }

  next(): string {
    return `change ${++this.changes}`;
  }

  private async changeSettings(program: KillableProgram): Promise<void> {
    const color = this.next();
    const { compose } = await program.ask("settings", "get");
    await this.relied.change("settings", color, () =>
      program.ask("settings", "set", { compose: { ...compose, color } }),
    );
  }

  private async changeRule(program: KillableProgram): Promise<void> {
    const name = this.any("rule");
    const known = (await program.ask("rules", "list")).find((rule) => rule.name === name);
    if (known && this.random() < 0.4) {
      return this.relied.change(name, "", () => program.ask("rules", "delete", known.id));
    }
    const value = this.next();
    const rule = known ?? {
      ...{ id: "", accountId: null, name, enabled: true, match: "all" as const },
      ...{ actions: [], position: 0, createdAt: "" },
    };
    await this.relied.change(name, value, () =>
      program.ask("rules", "save", { ...rule, conditions: [{ field: "subject", value }] }),
    );
  }

  private async block(program: KillableProgram): Promise<void> {
    const email = `${this.any("blocked")}@bad.example`;
    if (this.relied.possible(email).has("blocked")) {
      return this.relied.change(email, "", () => program.ask("blocking", "unblock", email));
    }
    const request = { senders: [{ email, name: "" }], domain: false, deleteExisting: false };
    await this.relied.change(email, "blocked", () => program.ask("blocking", "block", request));
  }

  private async importContact(program: KillableProgram): Promise<void> {
    const [uid, name] = [this.any("own"), this.next()];
    const email = `${uid}@x.org`;
    await this.relied.change(email, name, () =>
      program.ask("contacts", "importText", "a.vcf", aCard(uid, name, email)),
    );
  }

  private async labelMail(program: KillableProgram): Promise<void> {
    const [mail, isOn] = [await this.anyMail(program), this.random() < 0.6];
    const label = (await program.ask("labels", "list")).find(({ name }) => name === "Later");
    await this.relied.change(`label of ${mail.subject}`, isOn ? "Later" : "", () =>
      program.ask("labels", "apply", [mail.id], isOn ? [label!.id] : [], isOn ? [] : [label!.id]),
    );
  }

  private async snoozeMail(program: KillableProgram): Promise<void> {
    const [mail, isOn] = [await this.anyMail(program), this.random() < 0.6];
    await this.relied.change(`sleep of ${mail.subject}`, isOn ? FAR : "", () =>
      isOn ? program.ask("snooze", "set", [mail.id], FAR) : program.ask("snooze", "cancel", [mail.id]),
    );
  }

  private async sortMail(program: KillableProgram): Promise<void> {
    const { id, subject } = await this.anyMail(program);
    const tab = this.random() < 0.5 ? "social" : "updates";
    await this.relied.change(`tab of ${subject}`, tab, () => program.ask("categories", "move", [id], tab));
  }

  private async changeSignature(program: KillableProgram): Promise<void> {
    const signatureHtml = this.next();
    const [account] = await program.ask("accounts", "list");
    const identities = account!.identities.map((identity) => ({ ...identity, signatureHtml }));
    await this.relied.change("signature", signatureHtml, () =>
      program.ask("accounts", "update", account!.id, { identities }),
    );
  }

  async mail(program: KillableProgram): Promise<MessageSummary[]> {
    const inbox = { role: "inbox" as const, limit: 500 };
    const awake = await program.ask("messages", "list", inbox);
    const asleep = await program.ask("messages", "list", { ...inbox, snoozedOnly: true });
    return [...awake, ...asleep].filter(({ subject }) => subject.startsWith("mail"));
  }

  private async anyMail(program: KillableProgram): Promise<MessageSummary> {
    const mail = await this.mail(program);
    return mail[Math.floor(this.random() * mail.length)]!;
  }

  /** Checks that everything that was confirmed exists exactly once. */
  async faults(program: KillableProgram): Promise<string[]> {
    const { compose } = await program.ask("settings", "get");
    const [account] = await program.ask("accounts", "list");
    const rules = await program.ask("rules", "list");
    const { entries } = await program.ask("blocking", "list");
    const mail = await this.mail(program);
    return this.relied.faults([
      ["settings", compose.color],
      ["signature", account!.identities[0]!.signatureHtml],
      ...rules
        .filter(({ name }) => name.startsWith("rule"))
        .map(({ name, conditions }) => [name, conditions[0]!.value] as const),
      ...entries
        .filter(({ pattern }) => pattern.startsWith("blocked"))
        .map(({ pattern }) => [pattern, "blocked"] as const),
      ...(await this.contacts(program)).filter(([email]) => email.startsWith("own")),
      ...mail.map(
        ({ subject, labels }) => [`label of ${subject}`, labels.length > 0 ? "Later" : ""] as const,
      ),
      ...mail.map(
        ({ subject, category }) => [`tab of ${subject}`, category === "primary" ? "" : category] as const,
      ),
      ...mail.map(({ subject, snoozedUntil }) => [`sleep of ${subject}`, snoozedUntil ?? ""] as const),
    ]);
  }

  async contacts(program: KillableProgram): Promise<(readonly [email: string, name: string])[]> {
    const file = await program.ask("contacts", "exportFile");
    const cards = readFileSync(file!.path, "utf8").split("END:VCARD").slice(0, -1);
    const line = (card: string, name: string) =>
      new RegExp(`^${name}[^:]*:(.*)\r$`, "m").exec(card)?.[1] ?? "";
    return cards.map((card) => [line(card, "EMAIL"), line(card, "FN")] as const);
  }
}
