import type { Account, Folder, FolderRole } from "../../src/common/records/accounts";
import type { InboxCategory } from "../../src/common/records/categories";
import type { Label } from "../../src/common/records/labels";
import type {
  Attachment,
  EmailAddress,
  MessageBody,
  MessageSummary,
} from "../../src/common/records/messages";
import type { RiskAssessment } from "../../src/common/records/risk";
import type { TrackedMessage } from "../../src/common/records/tracking";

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

interface Sample {
  from: [name: string, email: string];
  subject: string;
  text: string;
  category?: InboxCategory;
  html?: string;
  labels?: string[];
  files?: [name: string, type: string, size: number][];
  risk?: RiskAssessment;
  replies?: number;
}

const newsletter = (title: string, color: string) => `
<html><head><style>.b{font-family:Georgia,serif} .cta{background:${color};color:#fff;padding:12px 24px;border-radius:6px;text-decoration:none;display:inline-block}</style></head>
<body style="margin:0;background:#f2f0ec"><table width="100%" cellpadding="0" cellspacing="0"><tr><td align="center">
<table width="600" style="background:#ffffff;margin:24px" cellpadding="28"><tr><td class="b">
<img src="https://images.example.com/header.png" width="544" height="120" alt="">
<h1 style="color:#222">${title}</h1><p style="color:#444;line-height:1.6">Good morning! Three things worth knowing before your first coffee, and one that can wait.</p>
<p style="color:#444;line-height:1.6">The new reading room opens on Saturday. Members get in an hour early, and there will be cake.</p>
<a class="cta" href="https://news.example.com/read">Read the full story</a>
<p style="color:#999;font-size:12px">You get this because you asked for it. <a href="https://news.example.com/unsubscribe">Unsubscribe</a></p>
</td></tr></table></td></tr></table></body></html>`;

const SAMPLES: Sample[] = [
  {
    from: ["Suda Charoen", "suda@riverside.example"],
    subject: "Floor plans for Thursday",
    text: "Hi Napat,\n\nI've put the revised floor plans in the folder. The kitchen wall moves 40 cm, which gives us room for the long table after all.\n\nCould you look at page 3 before Thursday? I'd like to send it to the builders by noon.\n\nThanks,\nSuda",
    files: [
      ["floor-plans-v4.pdf", "application/pdf", 2_483_200],
      ["kitchen.png", "image/png", 184_320],
    ],
    labels: ["l1"],
    replies: 2,
  },
  {
    from: ["สมชาย วัฒนกุล", "somchai@thaifoods.example"],
    subject: "ยืนยันการประชุมวันพฤหัสบดีที่ 14 เวลา 10.00 น. ที่สำนักงานใหญ่",
    text: "เรียนคุณณภัทร\n\nขอยืนยันการประชุมในวันพฤหัสบดีนี้ เวลา 10.00 น. ที่ห้องประชุมชั้น 5 ครับ กรุณานำเอกสารสรุปงบประมาณมาด้วย\n\nหากต้องการเลื่อนเวลา รบกวนแจ้งล่วงหน้าหนึ่งวันนะครับ\n\nขอบคุณครับ\nสมชาย",
    labels: ["l2"],
  },
  {
    from: ["田中 愛子", "aiko.tanaka@hanabi.example"],
    subject: "来週の打ち合わせについて",
    text: "ナパット様\n\nお世話になっております。来週の打ち合わせの件ですが、火曜日の午後はいかがでしょうか。\n資料は前日までにお送りいたします。\n\nどうぞよろしくお願いいたします。\n田中",
  },
  {
    from: ["The Morning Post", "hello@morningpost.example"],
    subject: "Three things before coffee",
    text: "Good morning! Three things worth knowing before your first coffee.",
    html: newsletter("Three things before coffee", "#b4532a"),
    category: "updates",
  },
  {
    from: ["Orchid Books", "offers@orchidbooks.example"],
    subject: "🌿 Weekend only: 30% off everything on the summer reading table, delivery included",
    text: "Weekend only: 30% off everything on the summer reading table.",
    html: newsletter("30% off the summer table", "#1d6b3c"),
    category: "promotions",
  },
  {
    from: ["Pixelgram", "notify@pixelgram.example"],
    subject: "Mali and 4 others liked your photo",
    text: "Mali, Jonas and 3 others liked your photo. See what's new with the people you follow.",
    category: "social",
  },
  {
    from: ["Jonas Berg", "jonas@bergundsohn.example"],
    subject: "Re: Invoice 2291",
    text: "Paid this morning, thank you for the reminder!\n\nJonas\n\nOn Mon, Dec 14, 2026 at 9:12 AM Napat Wongsa <napat@example.com> wrote:\n> Dear Jonas,\n> a friendly reminder about invoice 2291.\n> Best regards,\n> Napat",
  },
  {
    from: ["Account Security", "security@examp1e-bank.example"],
    subject: "Urgent: verify your account within 24 hours",
    text: "We noticed a problem with your account. Verify your password now or it will be closed.",
    risk: {
      level: "danger",
      reasons: [
        { code: "lookalike", level: "danger", detail: "example-bank.example" },
        { code: "urgent-new", level: "caution" },
      ],
    },
  },
  {
    from: [
      "Clinic Appointment Desk of the University Hospital of Northern Thailand",
      "desk@hospital.example",
    ],
    subject: "",
    text: "Your appointment is on Monday at 8:30. Please do not eat after midnight.",
    labels: ["l1", "l3"],
  },
  {
    from: ["Cloudbox", "no-reply@cloudbox.example"],
    subject: "Your sign-in code is 481 203",
    text: "Your sign-in code is 481 203. It works for 10 minutes. If this wasn't you, change your password.",
    category: "updates",
  },
  {
    from: ["ธนาคารสยามพัฒนา", "statement@siambank.example"],
    subject: "ใบแจ้งยอดบัญชีประจำเดือนพฤศจิกายนพร้อมให้ดาวน์โหลดแล้ว",
    text: "ใบแจ้งยอดบัญชีของท่านพร้อมแล้ว กรุณาเข้าสู่ระบบเพื่อดาวน์โหลดเอกสาร",
    category: "updates",
    files: [["statement-11-2569.pdf", "application/pdf", 96_000]],
  },
  {
    from: ["", "ola.nordmann@fjordpost.example"],
    subject: "Boat",
    text: "The boat is in the water. Come by when you like.",
    risk: {
      level: "caution",
      reasons: [{ code: "reply-to", level: "caution", detail: "ola@other.example" }],
    },
  },
];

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
