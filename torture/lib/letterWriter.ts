import type { Draft } from "../../src/common/records/drafts";
import { nowIso } from "../../src/core/ids";
import { BEING_SENT } from "../../src/engine/letters/letterStates";
import type { MailServers, MailUser } from "../../test/servers/mailServers";
import { readMailbox } from "../../test/servers/readMailbox";
import type { KillableProgram } from "./killableProgram";
import { Relied } from "./relied";

/** The undo period of a letter, plus some time to build it. */
export const LEAVING_MS = 4000;
const REGRET_MS = 1500;

interface Letter {
  subject: string;
  id: string;
  version: number;
  /** When it was sent, or is scheduled to be sent. */
  leavesAt?: number;
  /** It needs no further action, and is sent even after a kill. */
  isScheduled?: boolean;
  /** Sending may have been interrupted. If it is back among the drafts, it is sent again. */
  mayBeBack?: boolean;
}

/** Writes letters to two recipients, and tracks the expected outcome of each. */
export class LetterWriter {
  private readonly letters: Letter[] = [];
  private readonly relied = new Relied();
  sentAgain = 0;
  /** Letters that the server accepted but whose reply was lost; with SMTP, resending is the only option. */
  answersLost = 0;

  constructor(
    private readonly servers: MailServers,
    private readonly user: MailUser,
    private readonly readers: readonly [MailUser, MailUser],
    private readonly random: () => number,
  ) {}

  get count(): number {
    return this.letters.length;
  }

  async doSomething(program: KillableProgram, accountId: string): Promise<void> {
    const regretted = this.letters.find(({ leavesAt = 0 }) => Date.now() - leavesAt < REGRET_MS);
    if (regretted && this.random() < 0.2) return this.takeBack(program, regretted);
    const open = this.letters.filter(({ subject }) => this.mayBe(subject, "kept"));
    const letter = open[Math.floor(this.random() * open.length * 1.5)];
    if (!letter) return this.write(program, accountId);
    const draft = await program.ask("compose", "getDraft", letter.id);
    const known = this.relied.possible(letter.subject);
    // A send that was never confirmed may have been accepted, and its letter may be on its way or back.
    if (known.size > 1 && (!draft || known.has(`sent ${draft.text}`))) return;
    if (!draft || !known.has(`kept ${draft.text}`)) {
      throw new Error(`${letter.subject} opens with "${draft?.text}", not "${[...known].join('" or "')}"`);
    }
    const dice = this.random();
    if (dice < 0.3) await this.save(program, letter, draft);
    else if (dice < 0.4) await this.discard(program, letter);
    else await this.send(program, letter, draft);
  }

  private mayBe(subject: string, what: "kept" | "sent"): boolean {
    return [...this.relied.possible(subject)].some((value) => value.startsWith(what));
  }

  private async write(program: KillableProgram, accountId: string): Promise<void> {
    const subject = `letter-${this.letters.length}`;
    const [to, cc] = this.readers.map(({ email }) => [{ name: "", email }]);
    const draft = await program.ask("compose", "newDraft", accountId);
    const file = Buffer.from(`enclosed with ${subject}`);
    const attachment = await program.ask("compose", "saveFile", `${subject}.txt`, "text/plain", file);
    const letter = { subject, id: draft.id, version: 0 };
    this.letters.push(letter);
    await this.save(program, letter, { ...draft, to: to!, cc: cc!, subject, attachments: [attachment] });
  }

  private async save(program: KillableProgram, letter: Letter, draft: Draft): Promise<void> {
    const written = await this.writeOn(program, letter, draft);
    await this.relied.change(letter.subject, `kept ${written.text}`, () =>
      program.ask("compose", "saveDraft", written, { push: this.random() < 0.5 }),
    );
  }

  /** Returns the draft's next version, with a picture that the text only links to, as in the window. */
  private async writeOn(program: KillableProgram, letter: Letter, draft: Draft): Promise<Draft> {
    const text = `version ${++letter.version}`;
    const address = `blob:${letter.subject}/${letter.version}`;
    await program.ask("compose", "holdPictures", draft.id, { [address]: pictureOf(letter.subject) });
    return { ...draft, text, html: `<p>${text}</p><img src="${address}">` };
  }

  private async send(program: KillableProgram, letter: Letter, draft: Draft): Promise<void> {
    const written = await this.writeOn(program, letter, draft);
    const sendAt = this.random() < 0.5 ? new Date(Date.now() + this.random() * 3000).toISOString() : null;
    letter.leavesAt = Date.parse(sendAt ?? nowIso());
    letter.isScheduled = false;
    await this.relied.change(letter.subject, `sent ${written.text}`, async () => {
      const { undoUntil } = await program.ask("compose", "send", { ...written, sendAt });
      // The scheduled time may have passed before the program received the request.
      letter.isScheduled = undoUntil === null;
    });
    if (!letter.isScheduled) letter.leavesAt = Date.now();
  }

  private async takeBack(program: KillableProgram, letter: Letter): Promise<void> {
    const { subject, id, version } = letter;
    const text = `version ${version}`;
    let isBack = false;
    await this.relied.change(subject, `kept ${text}`, async () => {
      isBack = await program.ask("compose", "cancelSend", id);
    });
    if (isBack) delete letter.leavesAt;
    else await this.relied.change(subject, `sent ${text}`, async () => {});
  }

  private async discard(program: KillableProgram, { subject, id }: Letter): Promise<void> {
    await this.relied.change(subject, "", () => program.ask("compose", "deleteDraft", id));
  }

  /** A letter that can still be undone is a draft again after a kill. */
  programKilled(): void {
    for (const letter of this.letters) {
      const isCounting = !letter.isScheduled && Date.now() - (letter.leavesAt ?? 0) < LEAVING_MS;
      if (isCounting) letter.mayBeBack = true;
    }
  }

  /** Called when the program reports that a letter couldn't be sent. */
  sendFailed(draftId: string): void {
    const letter = this.letters.find(({ id }) => id === draftId);
    if (letter) letter.mayBeBack = true;
  }

  /** Resends sent letters that are back among the drafts, as a user would. */
  async sendAgain(program: KillableProgram): Promise<void> {
    for (const letter of this.letters.filter(({ mayBeBack }) => mayBeBack)) {
      letter.mayBeBack = false;
      const draft = await program.ask("compose", "getDraft", letter.id);
      if (!draft || draft.sendAt || !this.mayBe(letter.subject, "sent")) continue;
      try {
        await this.relied.change(letter.subject, `sent ${draft.text}`, () =>
          program.ask("compose", "send", draft),
        );
        this.sentAgain++;
      } catch (error) {
        // A letter keeps its draft while it waits in the outbox for its next try.
        if (!String(error).includes(BEING_SENT)) throw error;
      }
    }
  }

  /** Call this only after everything has settled. */
  async faults(program: KillableProgram): Promise<string[]> {
    const drafts = await program.ask("messages", "list", { role: "drafts", limit: 500 });
    const kept = drafts.map(({ subject, snippet }) => [subject, `kept ${snippet}`] as const);
    const faults: string[] = [];
    this.answersLost = 0;
    for (const reader of this.readers) {
      const arrived = await readMailbox(this.servers, reader, "INBOX");
      const letters = new Map(arrived.map(({ raw }) => [header(raw, "Message-ID"), raw]));
      this.answersLost += arrived.length - letters.size;
      const sent = [...letters.values()].map(
        (raw) => [header(raw, "Subject"), `sent ${textIn(raw)}`] as const,
      );
      for (const raw of letters.values()) {
        const subject = header(raw, "Subject");
        const parts = [pictureOf(subject).split(",")[1]!, base64(`enclosed with ${subject}`)];
        if (!parts.every((part) => raw.includes(part))) faults.push(`${subject} has lost what came with it`);
      }
      faults.push(...this.relied.faults([...kept, ...sent]));
    }
    return [...faults, ...(await this.copyFaults())];
  }

  private async copyFaults(): Promise<string[]> {
    const subjectsIn = async (folder: string) =>
      (await readMailbox(this.servers, this.user, folder)).map(({ raw }) => header(raw, "Subject"));
    const [drafts, sent] = [await subjectsIn("Drafts"), await subjectsIn("Sent")];
    return this.letters.flatMap(({ subject }) => {
      const state = [...this.relied.possible(subject)].join();
      const copies = {
        Drafts: drafts.filter((each) => each === subject).length,
        Sent: sent.filter((each) => each === subject).length,
      };
      const isRight =
        copies.Drafts <= (state.startsWith("kept") ? 1 : 0) &&
        copies.Sent === (state.startsWith("sent") ? 1 : 0);
      return isRight ? [] : [`${subject}, ${state}, has copies on the server: ${JSON.stringify(copies)}`];
    });
  }
}

const base64 = (text: string) => Buffer.from(text).toString("base64");
const pictureOf = (subject: string) => `data:image/png;base64,${base64(`picture of ${subject}`)}`;
const header = (raw: string, name: string) => new RegExp(`^${name}: (.*)\\r$`, "mi").exec(raw)?.[1] ?? "";
const textIn = (raw: string) => /^version \d+/m.exec(raw)?.[0] ?? "";
