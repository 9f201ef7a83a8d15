import type { MailServers, MailUser } from "../../test/servers/mailServers";
import { readMailbox } from "../../test/servers/readMailbox";
import type { KillableProgram } from "./killableProgram";

const BLOCKED = "junk@bad.example";

/** Mail that a rule stars and labels on arrival, and mail from a blocked sender. */
export class Arrivals {
  private readonly bills: string[] = [];
  private readonly junk: string[] = [];

  constructor(
    private readonly servers: MailServers,
    private readonly user: MailUser,
    private readonly random: () => number,
  ) {}

  async setUp(program: KillableProgram): Promise<void> {
    const { id: labelId } = await program.ask("labels", "create", "Bills");
    await program.ask("rules", "save", {
      ...{ id: "", accountId: null, name: "Bills", enabled: true, match: "all", position: 0, createdAt: "" },
      conditions: [{ field: "subject", value: "bill" }],
      actions: [{ kind: "star" }, { kind: "applyLabel", labelId }],
    });
    const senders = [{ email: BLOCKED, name: "" }];
    await program.ask("blocking", "block", { senders, domain: false, deleteExisting: false });
  }

  async receive(): Promise<void> {
    const [kind, list, from] =
      this.random() < 0.5 ? ["bill", this.bills, "shop@x.org"] : ["junk", this.junk, BLOCKED];
    const subject = `${kind} ${list.length}.`;
    list.push(subject);
    await this.servers.deliver(this.user, `From: ${from}\r\nSubject: ${subject}\r\n\r\nHello\r\n`);
  }

  /** Call this only after everything has settled. */
  async faults(program: KillableProgram): Promise<string[]> {
    const held = await program.ask("messages", "list", { role: "inbox", limit: 500 });
    const inbox = await readMailbox(this.servers, this.user, "INBOX");
    const trash = await readMailbox(this.servers, this.user, "Trash");
    const isDone = (subject: string) => {
      const here = held.filter((message) => message.subject === subject);
      const there = inbox.filter(({ raw }) => raw.includes(subject));
      return here.length === 1 && here[0]!.labels.length === 1 && there[0]?.flags.includes("\\Flagged");
    };
    const isGone = (subject: string) =>
      trash.filter(({ raw }) => raw.includes(subject)).length === 1 &&
      !inbox.some(({ raw }) => raw.includes(subject));
    return [
      ...this.bills.filter((subject) => !isDone(subject)).map((subject) => `${subject} met no rule`),
      ...this.junk.filter((subject) => !isGone(subject)).map((subject) => `${subject} was not thrown away`),
    ];
  }
}
