import type { Account, Folder, FolderRole } from "../../src/common/records/accounts";
import type { Label } from "../../src/common/records/labels";
import type {
  Attachment,
  EmailAddress,
  MessageBody,
  MessageSummary,
} from "../../src/common/records/messages";
import type { RiskAssessment } from "../../src/common/records/risk";
import type { TrackedMessage } from "../../src/common/records/tracking";
import { SAMPLES, type Sample } from "./sampleMails";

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

const ROLES: [FolderRole, string][] = [
  ["inbox", "INBOX"],
  ["sent", "Sent"],
  ["drafts", "Drafts"],
  ["archive", "Archive"],
  ["spam", "Junk"],
  ["trash", "Trash"],
  ["starred", "Starred"],
];

function account(id: string, email: string, displayName: string, color: string, position: number): Account {
  return {
    id,
    provider: "imap",
    email,
    displayName,
    authKind: "password",
    imap: { host: "imap.example.com", port: 993, secure: true },
    smtp: { host: "smtp.example.com", port: 465, secure: true },
    secretRef: id,
    identities: [{ email, name: "Napat Wongsa", signatureHtml: "<p>Napat</p>", isDefault: true }],
    tracking: { enabled: true, pixel: true, links: true, mdn: false, disclosure: false },
    trustedSenders: ["suda@riverside.example"],
    color,
    position,
    createdAt: "2025-01-01T00:00:00Z",
    lastSyncAt: null,
    lastSyncError: null,
  };
}

function foldersOf(accountId: string): Folder[] {
  const folder = (
    role: FolderRole,
    name: string,
    position: number,
    parentId: string | null = null,
  ): Folder => ({
    id: `${accountId}:${name}`,
    accountId,
    remoteId: name,
    name,
    path: name,
    role,
    parentId,
    unreadCount: 0,
    totalCount: 0,
    uidValidity: 1,
    syncCursor: null,
    position,
  });
  const projects = folder("custom", "Projects", 10);
  return [
    ...ROLES.map(([role, name], position) => folder(role, name, position)),
    projects,
    folder("custom", "Riverside house renovation 2027", 0, projects.id),
    folder("custom", "ใบเสร็จและใบกำกับภาษี", 11),
  ];
}

const HOUR = 3_600_000;

/** The same numbers at every run, so that pictures can be compared. */
function dice(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
}

const RISK_FREE: RiskAssessment = { level: "none", reasons: [] };

export function makeMailbox({
  accounts: wanted = 2,
  messages: size = 420,
  now = Date.now(),
}: {
  accounts?: number;
  messages?: number;
  now?: number;
} = {}): Mailbox {
  const roll = dice(7);
  const accounts = [
    account("a1", "napat@example.com", "Napat Wongsa", "#2F7FC1", 0),
    account("a2", "studio@riverside.example", "Riverside Studio", "#C27A1A", 1),
  ].slice(0, wanted);
  const folders = accounts.flatMap(({ id }) => foldersOf(id));
  const box: Mailbox = {
    accounts,
    folders,
    labels: [
      { id: "l1", name: "House", color: "#3C9D63", position: 0, createdAt: "2025-01-01T00:00:00Z" },
      { id: "l2", name: "งานบัญชี", color: "#E0892F", position: 1, createdAt: "2025-01-01T00:00:00Z" },
      {
        id: "l3",
        name: "Waiting for an answer",
        color: "#6C4BD8",
        position: 2,
        createdAt: "2025-01-01T00:00:00Z",
      },
    ],
    messages: [],
    bodies: new Map(),
    attachments: new Map(),
    tracked: [],
  };
  if (accounts.length === 0) return box;

  const me = (owner: Account): EmailAddress => ({ name: "Napat Wongsa", email: owner.email });
  const folderId = (owner: Account, role: FolderRole) =>
    folders.find((folder) => folder.accountId === owner.id && folder.role === role)!.id;

  function add(
    sample: Sample,
    owner: Account,
    role: FolderRole,
    at: number,
    changes: Partial<MessageSummary> = {},
  ): MessageSummary {
    const id = `m${box.messages.length + 1}`;
    const from = { name: sample.from[0], email: sample.from[1] };
    const row: MessageSummary = {
      id,
      accountId: owner.id,
      folderId: folderId(owner, role),
      remoteId: String(box.messages.length + 1),
      messageId: `${id}@mail.example`,
      threadId: `t${id}`,
      subject: sample.subject,
      from,
      to: [me(owner)],
      cc: [],
      bcc: [],
      replyTo: [],
      date: new Date(at).toISOString(),
      snippet: sample.text.replace(/\s+/g, " ").slice(0, 180),
      flags: {
        seen: roll() > 0.3,
        flagged: roll() > 0.92,
        answered: roll() > 0.85,
        forwarded: false,
        draft: false,
        deleted: false,
      },
      hasAttachments: sample.files !== undefined,
      size: 12_000,
      bodyCached: true,
      trackingId: null,
      snoozedUntil: null,
      aiLabel: null,
      category: sample.category ?? "primary",
      labels: sample.labels ?? [],
      risk: sample.risk ?? RISK_FREE,
      ...changes,
    };
    box.messages.push(row);
    box.bodies.set(id, {
      messageId: id,
      text: sample.text,
      html: sample.html ?? null,
      headers: {},
      auth: { spf: "pass", dkim: "pass", dmarc: "pass" },
      security: null,
    });
    box.attachments.set(
      id,
      (sample.files ?? []).map(([filename, mimeType, bytes], index) => ({
        id: `${id}:${index}`,
        messageId: id,
        filename,
        mimeType,
        size: bytes,
        contentId: null,
        isInline: false,
        partRef: String(index + 2),
        localPath: null,
      })),
    );
    return row;
  }

  let at = now - 0.2 * HOUR;
  for (let i = 0; i < size; i++) {
    const sample = SAMPLES[i < SAMPLES.length ? i : Math.floor(roll() * SAMPLES.length)]!;
    const owner = accounts[i % accounts.length]!;
    const unread = i < 4 ? { flags: { ...PLAIN, seen: false } } : {};
    const first = add(sample, owner, "inbox", at, unread);
    for (let reply = 1; reply <= (i < SAMPLES.length ? (sample.replies ?? 0) : 0); reply++) {
      const mine = reply % 2 === 1;
      const answer: Sample = {
        from: mine ? ["Napat Wongsa", owner.email] : sample.from,
        subject: `Re: ${sample.subject}`,
        text: mine
          ? "Looks good to me. Can we keep the window where it is?"
          : "Yes, the window stays. I'll send it on.",
      };
      add(answer, owner, mine ? "sent" : "inbox", at - (3 - reply) * 0.7 * HOUR, {
        threadId: first.threadId,
        to: mine ? [first.from!] : [me(owner)],
        flags: { ...PLAIN, seen: true },
      });
    }
    at -= (0.3 + roll() * (i < 30 ? 4 : 30)) * HOUR;
  }

  const owner = accounts[0]!;
  for (const [index, sample] of SAMPLES.slice(0, 7).entries()) {
    const sent = add(
      { ...sample, from: ["Napat Wongsa", owner.email], subject: sample.subject || "Hello" },
      owner,
      "sent",
      now - (index * 9 + 2) * HOUR,
      {
        to: [{ name: sample.from[0], email: sample.from[1] }, ...(index % 2 ? [me(accounts.at(-1)!)] : [])],
        flags: { ...PLAIN, seen: true },
        category: "primary",
        risk: null,
      },
    );
    if (index < 4) box.tracked.push(trackedMail(sent, index, now));
  }
  add(
    { from: ["Napat Wongsa", owner.email], subject: "Offer for the summer house", text: "Dear Ms Lund," },
    owner,
    "drafts",
    now - HOUR,
    {
      flags: { ...PLAIN, seen: true, draft: true },
      to: [{ name: "Ingrid Lund", email: "ingrid@lund.example" }],
      messageId: "draft-d1@nuvelo",
    },
  );
  for (const sample of SAMPLES.slice(3, 6)) add(sample, owner, "trash", now - 90 * HOUR);
  add(SAMPLES[7]!, owner, "spam", now - 20 * HOUR);
  for (const sample of SAMPLES.slice(0, 3)) {
    add(sample, owner, "inbox", now - 40 * HOUR, { snoozedUntil: new Date(now + 20 * HOUR).toISOString() });
  }
  return box;
}

const PLAIN = {
  seen: false,
  flagged: false,
  answered: false,
  forwarded: false,
  draft: false,
  deleted: false,
};

function trackedMail(sent: MessageSummary, index: number, now: number): TrackedMessage {
  const status = (["read", "opened", "possibly_auto", "delivered"] as const)[index]!;
  const at = new Date(now - 0.6 * HOUR).toISOString();
  return {
    id: `tr-${sent.id}`,
    accountId: sent.accountId,
    messageId: sent.messageId!,
    subject: sent.subject,
    sentAt: sent.date,
    pixel: true,
    links: true,
    mdn: false,
    recipients: sent.to.map(({ email }, person) => ({
      token: `${sent.id}-${person}`,
      email,
      status: person === 0 ? status : "delivered",
      confidence: person === 0 ? (["high", "medium", "low", "none"] as const)[index]! : "none",
      bestEventAt: person === 0 && index < 3 ? at : null,
      events:
        person === 0 && index < 3
          ? [0, 1].slice(index === 0 ? 0 : 1).map((n) => ({
              id: `${sent.id}-e${n}`,
              recipientToken: `${sent.id}-0`,
              kind: index === 0 && n === 1 ? ("click" as const) : ("pixel" as const),
              at,
              approxLocation: "Bangkok, Thailand",
              deviceClass: index === 2 ? "scanner" : "desktop",
              isScanner: index === 2,
              secondsSinceDelivery: 900,
              userAgent: null,
              linkUrl: index === 0 && n === 1 ? "https://riverside.example/plans" : null,
            }))
          : [],
    })),
  };
}
