import type { Account, Folder, FolderRole } from "../../src/common/records/accounts";
import type { Label } from "../../src/common/records/labels";
import type {
  Attachment,
  EmailAddress,
  MessageBody,
  MessageFlags,
  MessageSummary,
} from "../../src/common/records/messages";
import type { TrackedMessage } from "../../src/common/records/tracking";
import { randomFrom } from "../fixtures/random";
import { aFolder, anAccount, anEnvelope } from "../fixtures/records";
import { SAMPLES, type Sample } from "./sampleMails";
import { OUTCOMES, trackedMail } from "./trackedMail";

const HOUR_MS = 3_600_000;
const OWNER = "Napat Wongsa";

/** A made-up mailbox: two accounts, several hundred messages in English, Thai and Japanese. */
export interface Mailbox {
  accounts: Account[];
  folders: Folder[];
  labels: Label[];
  messages: MessageSummary[];
  bodies: Map<string, MessageBody>;
  attachments: Map<string, Attachment[]>;
  tracked: TrackedMessage[];
}

export interface MailboxSize {
  accounts?: number;
  /** In the inboxes. */
  messages?: number;
  now?: number;
}

export function makeMailbox({ accounts = 2, messages = 420, now = Date.now() }: MailboxSize = {}): Mailbox {
  const wanted = ACCOUNTS.slice(0, accounts);
  const box: Mailbox = {
    accounts: structuredClone(wanted),
    folders: wanted.flatMap(({ id }) => foldersOf(id)),
    labels: structuredClone(LABELS),
    messages: [],
    bodies: new Map(),
    attachments: new Map(),
    tracked: [],
  };
  if (accounts > 0) new MailWriter(box, now).writeAll(messages);
  return box;
}

const ACCOUNTS = [
  anAccount("a1", { email: "napat@example.com", displayName: OWNER, color: "#2F7FC1" }),
  anAccount("a2", {
    email: "studio@riverside.example",
    displayName: "Riverside Studio",
    color: "#C27A1A",
    position: 1,
  }),
].map((account) => ({
  ...account,
  imap: { host: "imap.example.com", port: 993, secure: true },
  smtp: { host: "smtp.example.com", port: 465, secure: true },
  identities: [{ email: account.email, name: OWNER, signatureHtml: "", isDefault: true }],
  trustedSenders: ["suda@riverside.example"],
}));

const LABELS: Label[] = [
  { id: "l1", name: "House", color: "#3C9D63" },
  { id: "l2", name: "งานบัญชี", color: "#E0892F" },
  { id: "l3", name: "Waiting for an answer", color: "#6C4BD8" },
].map((label, position) => ({ ...label, position, createdAt: "2025-01-01T00:00:00Z" }));

const FOLDERS: [FolderRole, name: string][] = [
  ["inbox", "INBOX"],
  ["sent", "Sent"],
  ["drafts", "Drafts"],
  ["archive", "Archive"],
  ["spam", "Junk"],
  ["trash", "Trash"],
  ["starred", "Starred"],
  ["custom", "Projects"],
  ["custom", "Riverside house renovation 2027"],
  ["custom", "ใบเสร็จและใบกำกับภาษี"],
];

function foldersOf(accountId: string): Folder[] {
  return FOLDERS.map(([role, name], position) =>
    aFolder(accountId, role, {
      id: `${accountId}:${name}`,
      remoteId: name,
      name,
      path: name,
      position,
      parentId: name.startsWith("Riverside") ? `${accountId}:Projects` : null,
    }),
  );
}

const SEEN: MessageFlags = {
  seen: true,
  flagged: false,
  answered: false,
  forwarded: false,
  draft: false,
  deleted: false,
};

/** Fills the folders, with the same mail at every run, so that pictures can be compared. */
class MailWriter {
  private readonly random = randomFrom(7);
  private readonly owner: Account;

  constructor(
    private readonly box: Mailbox,
    private readonly now: number,
  ) {
    this.owner = box.accounts[0]!;
  }

  writeAll(inboxSize: number): void {
    this.writeInboxes(inboxSize);
    this.writeSent();
    this.writeDraft();
    for (const sample of SAMPLES.slice(3, 6)) this.write(sample, this.owner, "trash", 90);
    this.write(SAMPLES[7]!, this.owner, "spam", 20);
    const snoozedUntil = new Date(this.now + 20 * HOUR_MS).toISOString();
    for (const sample of SAMPLES.slice(0, 3)) this.write(sample, this.owner, "inbox", 40, { snoozedUntil });
  }

  /** Writes each sample once, with its conversation, then repeats samples to fill the inboxes. */
  private writeInboxes(size: number): void {
    const { accounts } = this.box;
    let hoursAgo = 0.2;
    for (let n = 0; n < size; n++) {
      const owner = accounts[n % accounts.length]!;
      const sample = SAMPLES[n] ?? SAMPLES[Math.floor(this.random() * SAMPLES.length)]!;
      const isNew = n < 4 && { flags: { ...SEEN, seen: false } };
      const first = this.write(sample, owner, "inbox", hoursAgo, { ...isNew });
      if (n < SAMPLES.length) this.writeReplies(sample, owner, first, hoursAgo);
      hoursAgo += 0.3 + this.random() * (n < 30 ? 4 : 30);
    }
  }

  private writeReplies(sample: Sample, owner: Account, first: MessageSummary, hoursAgo: number): void {
    const subject = `Re: ${sample.subject}`;
    for (let reply = 1; reply <= (sample.replies ?? 0); reply++) {
      const earlier = hoursAgo + (3 - reply) * 0.7;
      const more = { threadId: first.threadId, flags: SEEN };
      if (reply % 2 === 1) {
        const text = "Looks good to me. Can we keep the window where it is?";
        const answer: Sample = { from: [OWNER, owner.email], subject, text };
        this.write(answer, owner, "sent", earlier, { ...more, to: [first.from!] });
      } else {
        const text = "Yes, the window stays. I'll send it on.";
        this.write({ from: sample.from, subject, text }, owner, "inbox", earlier, more);
      }
    }
  }

  private writeSent(): void {
    const { owner, box } = this;
    for (const [n, sample] of SAMPLES.slice(0, 7).entries()) {
      const [name, email] = sample.from;
      const letter: Sample = { ...sample, from: [OWNER, owner.email], subject: sample.subject || "Hello" };
      const sent = this.write(letter, owner, "sent", n * 9 + 2, {
        to: [{ name, email }, ...(n % 2 ? [me(box.accounts.at(-1)!)] : [])],
        flags: SEEN,
        category: "primary",
        risk: null,
      });
      const outcome = OUTCOMES[n];
      if (outcome) box.tracked.push(trackedMail(sent, outcome, this.now));
    }
  }

  private writeDraft(): void {
    const from: Sample["from"] = [OWNER, this.owner.email];
    const draft = { from, subject: "Offer for the summer house", text: "Dear Ms Lund," };
    this.write(draft, this.owner, "drafts", 1, {
      flags: { ...SEEN, draft: true },
      to: [{ name: "Ingrid Lund", email: "ingrid@lund.example" }],
      messageId: "draft-d1@nuvelo",
    });
  }

  private write(
    sample: Sample,
    owner: Account,
    role: FolderRole,
    hoursAgo: number,
    changes: Partial<MessageSummary> = {},
  ): MessageSummary {
    const { messages, folders, bodies, attachments } = this.box;
    const folder = folders.find((each) => each.accountId === owner.id && each.role === role)!;
    const number = messages.length + 1;
    const id = `m${number}`;
    const message = anEnvelope(folder, number, {
      id,
      messageId: `${id}@mail.example`,
      threadId: `t${id}`,
      subject: sample.subject,
      from: { name: sample.from[0], email: sample.from[1] },
      to: [me(owner)],
      date: new Date(this.now - hoursAgo * HOUR_MS).toISOString(),
      snippet: sample.text.replace(/\s+/g, " ").slice(0, 180),
      flags: this.anyFlags(),
      hasAttachments: sample.files !== undefined,
      bodyCached: true,
      category: sample.category ?? "primary",
      labels: sample.labels ?? [],
      risk: sample.risk ?? { level: "none", reasons: [] },
      ...changes,
    });
    messages.push(message);
    bodies.set(id, {
      messageId: id,
      text: sample.text,
      html: sample.html ?? null,
      headers: {},
      auth: { spf: "pass", dkim: "pass", dmarc: "pass" },
      security: null,
    });
    attachments.set(id, attachmentsOf(id, sample));
    return message;
  }

  private anyFlags(): Partial<MessageFlags> {
    return { seen: this.random() > 0.3, flagged: this.random() > 0.92, answered: this.random() > 0.85 };
  }
}

const me = ({ email }: Account): EmailAddress => ({ name: OWNER, email });

function attachmentsOf(messageId: string, { files = [] }: Sample): Attachment[] {
  return files.map(([filename, mimeType, size], n) => ({
    id: `${messageId}:${n}`,
    messageId,
    filename,
    mimeType,
    size,
    contentId: null,
    isInline: false,
    partRef: String(n + 2),
    localPath: null,
  }));
}
