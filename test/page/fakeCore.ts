import type { EventMap, EventName, MailBridge } from "../../src/bridge/contract";
import type { BulkProgress, BulkScope } from "../../src/common/records/bulk";
import { type CategoryCounts, INBOX_CATEGORIES } from "../../src/common/records/categories";
import type { ContactSuggestion } from "../../src/common/records/contacts";
import type { Draft } from "../../src/common/records/drafts";
import type { MessageQuery, MessageSummary } from "../../src/common/records/messages";
import type { AccountInput } from "../../src/common/records/requests";
import { type AppSettings, DEFAULT_SETTINGS } from "../../src/common/records/settings";
import { type Mailbox, makeMailbox } from "./mailbox";

/** How a test or a picture wants the fake core to start; set on the page before its script runs. */
export interface FakeOptions {
  accounts?: number;
  messages?: number;
  settings?: Partial<AppSettings>;
  locked?: boolean;
  now?: number;
}

type Methods = {
  [G in keyof MailBridge]?: MailBridge[G] extends (...args: never[]) => unknown
    ? never
    : { [M in keyof MailBridge[G]]?: (...args: never[]) => unknown };
};

/** Stands in for the core: the page's `mail`, answered from a made-up mailbox in memory. */
export class FakeCore {
  readonly box: Mailbox;
  readonly requests: { channel: string; args: unknown[] }[] = [];
  private settings: AppSettings;
  private locked: boolean;
  private readonly listeners = new Map<string, Set<(payload: never) => void>>();
  private readonly undos: (() => void)[] = [];
  private readonly counted = new Map<string, BulkScope>();
  private readonly drafts = new Map<string, Draft>();
  private lastId = 0;

  constructor(options: FakeOptions = {}) {
    this.box = makeMailbox(options);
    this.settings = { ...structuredClone(DEFAULT_SETTINGS), ...options.settings };
    this.locked = options.locked ?? false;
    this.countFolders();
  }

  emit<E extends EventName>(name: E, payload: EventMap[E]): void {
    for (const listener of this.listeners.get(name) ?? []) listener(structuredClone(payload) as never);
  }

  /** The object that the page knows as `mail`. */
  bridge(): MailBridge {
    const methods = this.methods() as Record<string, Record<string, (...args: unknown[]) => unknown>>;
    const request = async (group: string, method: string, args: unknown[]) => {
      const channel = `${group}:${method}`;
      this.requests.push({ channel, args });
      await new Promise((resolve) => setTimeout(resolve, 1));
      const fail = (reason: string) => new Error(`Error invoking remote method '${channel}': ${reason}`);
      if (this.locked && !OPEN_WHILE_LOCKED.includes(channel)) throw fail("locked");
      const handler = methods[group]?.[method];
      if (!handler) throw fail("the fake core does not know this request");
      try {
        return structuredClone(await handler(...structuredClone(args)));
      } catch (error) {
        throw fail(String(error));
      }
    };
    const group = (name: string) =>
      new Proxy(
        {},
        {
          get:
            (_, method) =>
            (...args: unknown[]) =>
              request(name, String(method), args),
        },
      );
    const on = (name: string, listener: (payload: never) => void) => {
      const group = this.listeners.get(name) ?? new Set();
      this.listeners.set(name, group.add(listener));
      return () => group.delete(listener);
    };
    return new Proxy({} as MailBridge, {
      get: (_, name) => (name === "on" ? on : group(String(name))),
      has: () => true,
    });
  }

  private find(ids: string[]): MessageSummary[] {
    return this.box.messages.filter((row) => ids.includes(row.id));
  }

  private folder(id: string) {
    return this.box.folders.find((folder) => folder.id === id);
  }

  private countFolders(): void {
    for (const folder of this.box.folders) {
      const rows = this.box.messages.filter((row) => row.folderId === folder.id && !row.flags.deleted);
      folder.totalCount = rows.length;
      folder.unreadCount = rows.filter((row) => !row.flags.seen && !row.snoozedUntil).length;
    }
    for (const label of this.box.labels) {
      const rows = this.box.messages.filter((row) => row.labels.includes(label.id));
      label.count = rows.length;
      label.unread = rows.filter((row) => !row.flags.seen).length;
    }
  }

  /** Changes rows, remembers the way back and tells the page. */
  private change(ids: string[], edit: (row: MessageSummary) => void, undoable = true): void {
    const rows = this.find(ids);
    const before = structuredClone(rows);
    for (const row of rows) edit(row);
    this.announce(rows);
    if (!undoable) return;
    this.undos.push(() => {
      rows.forEach((row, i) => void Object.assign(row, before[i]));
      this.announce(rows);
    });
  }

  private announce(rows: MessageSummary[]): void {
    this.countFolders();
    for (const folderId of new Set(rows.map((row) => row.folderId))) {
      const accountId = this.folder(folderId)!.accountId;
      this.emit("messages:changed", { accountId, folderId });
    }
  }

  private toRole(ids: string[], role: string): void {
    this.change(ids, (row) => {
      const target = this.box.folders.find((f) => f.accountId === row.accountId && f.role === role);
      if (!target) throw new Error(`This account has no ${role} folder`);
      row.folderId = target.id;
    });
  }

  private matching(query: MessageQuery): MessageSummary[] {
    return this.box.messages
      .filter((row) => {
        const folder = this.folder(row.folderId)!;
        return (
          !row.flags.deleted &&
          (query.folderId ? row.folderId === query.folderId : !query.role || folder.role === query.role) &&
          (!query.labelId || row.labels.includes(query.labelId)) &&
          (!query.categories || query.categories.includes(row.category)) &&
          (!query.label || row.aiLabel === query.label) &&
          (query.snoozedOnly === true) === (row.snoozedUntil !== null)
        );
      })
      .sort((a, b) => (a.date < b.date ? 1 : -1));
  }

  private list(query: MessageQuery): MessageSummary[] {
    const rows = this.matching(query);
    const start = query.beforeId ? rows.findIndex((row) => row.id === query.beforeId) + 1 : 0;
    return rows.slice(start, start + (query.limit ?? 100));
  }

  private search(query: string): MessageSummary[] {
    const words = query.toLowerCase().split(/\s+/);
    return this.box.messages
      .filter((row) => {
        const text = `${row.subject} ${row.from?.name} ${row.from?.email} ${row.snippet}`.toLowerCase();
        return words.every((word) => text.includes(word));
      })
      .slice(0, 100);
  }

  private scopeRows(scope: BulkScope): MessageSummary[] {
    if (scope.kind === "search") return this.search(scope.query);
    if (scope.kind === "label") return this.matching({ labelId: scope.labelId });
    const categories = scope.categories ? { categories: scope.categories } : {};
    return this.matching(
      scope.kind === "role"
        ? { role: scope.role, ...categories }
        : { folderId: scope.folderId, ...categories },
    );
  }

  /** The people of the mailbox whose name or address has a word that begins so. */
  private suggest(prefix: string): ContactSuggestion[] {
    const people = new Map(this.box.messages.flatMap(({ from }) => (from ? [[from.email, from]] : [])));
    return [...people.values()]
      .filter(({ name, email }) =>
        `${name} ${email}`
          .toLowerCase()
          .split(/\s+/)
          .some((word) => word.startsWith(prefix.toLowerCase())),
      )
      .slice(0, 8)
      .map((person, i) => ({
        ...person,
        weight: 1,
        lastUsedAt: "",
        source: i % 2 ? "carddav" : "mail",
        sources: [],
        photo: null,
        company: "",
      }));
  }

  private newDraft(accountId: string, changes: Partial<Draft> = {}): Draft {
    return {
      id: `draft${++this.lastId}`,
      accountId,
      identityEmail: this.box.accounts.find(({ id }) => id === accountId)!.email,
      to: [],
      cc: [],
      bcc: [],
      subject: "",
      html: "<p></p>",
      text: "",
      attachments: [],
      inReplyTo: null,
      references: [],
      threadId: null,
      tracking: { pixel: false, links: false, mdn: false },
      sendAt: null,
      remoteDraftId: null,
      updatedAt: new Date().toISOString(),
      secure: null,
      ...changes,
    };
  }

  private methods(): Methods {
    const { box } = this;
    return {
      accounts: {
        list: () => box.accounts,
        update: (id: string, patch: object) =>
          Object.assign(box.accounts.find((account) => account.id === id)!, patch),
        remove: (id: string) => {
          box.accounts = box.accounts.filter((account) => account.id !== id);
          this.emit("accounts:changed", {});
        },
        oauthAvailable: () => ({ gmail: false, microsoft: false }),
        discover: (email: string) => {
          const domain = email.split("@")[1];
          return {
            provider: "imap",
            imap: { host: `imap.${domain}`, port: 993, secure: true },
            smtp: { host: `smtp.${domain}`, port: 587, secure: false },
            confident: false,
          };
        },
        test: ({ password }: AccountInput) =>
          password === "wrong"
            ? { ok: false, code: "auth", error: "535 Authentication failed", stage: "imap" }
            : { ok: true, code: null, error: null, stage: null },
        add: ({ email, displayName }: AccountInput) => {
          const account = { ...makeMailbox({ accounts: 1 }).accounts[0]!, id: `a${++this.lastId}new`, email };
          box.accounts.push({ ...account, displayName: displayName ?? email });
          this.emit("accounts:changed", {});
          return account;
        },
      },
      folders: { list: (accountId: string) => box.folders.filter((f) => f.accountId === accountId) },
      settings: {
        get: () => this.settings,
        set: (patch: Partial<AppSettings>) => {
          this.settings = { ...this.settings, ...patch };
          return this.settings;
        },
      },
      sync: {
        status: () =>
          Object.fromEntries(
            box.accounts.map(({ id }) => [id, { syncing: false, error: null, pending: 0, lastSyncAt: null }]),
          ),
        now: () => {},
      },
      shell: {
        features: () => ({ plugins: false }),
        appVersion: () => "0.1.21",
        openExternal: () => {},
        trustSender: () => {},
        copyCode: () => this.emit("code:copied", {}),
      },
      messages: {
        list: (query: MessageQuery) => this.list(query),
        get: (id: string) => this.find([id])[0] ?? null,
        body: (id: string) => ({
          body: box.bodies.get(id) ?? null,
          attachments: box.attachments.get(id) ?? [],
        }),
        thread: (threadId: string) => {
          const messages = box.messages
            .filter((row) => row.threadId === threadId)
            .sort((a, b) => (a.date < b.date ? -1 : 1));
          const last = messages.at(-1);
          if (!last) return { thread: null, messages };
          return {
            messages,
            thread: {
              id: threadId,
              accountId: last.accountId,
              subject: last.subject,
              messageIds: messages.map((row) => row.id),
              lastDate: last.date,
              unread: messages.some((row) => !row.flags.seen),
              flagged: messages.some((row) => row.flags.flagged),
              participants: messages.flatMap((row) => row.from ?? []),
            },
          };
        },
        search: (query: string) => this.search(query),
        loadOlder: () => ({ pulled: 0, exhausted: true }),
        undoAuto: () => true,
        setFlags: (
          ids: string[],
          patch: Partial<MessageSummary["flags"]>,
          options?: { undoable?: boolean },
        ) => this.change(ids, (row) => void Object.assign(row.flags, patch), options?.undoable !== false),
        archive: (ids: string[]) => this.toRole(ids, "archive"),
        trash: (ids: string[]) => this.toRole(ids, "trash"),
        spam: (ids: string[]) => this.toRole(ids, "spam"),
        toInbox: (ids: string[]) => this.toRole(ids, "inbox"),
        notSpam: (ids: string[]) => this.toRole(ids, "inbox"),
        move: (ids: string[], folderId: string) => {
          if (!this.folder(folderId)) throw new Error("Folder not found");
          this.change(ids, (row) => void Object.assign(row, { folderId }));
        },
        deleteForever: (ids: string[]) =>
          this.change(ids, (row) => void Object.assign(row.flags, { deleted: true }), false),
        undo: () => {
          const undo = this.undos.pop();
          undo?.();
          return undo !== undefined;
        },
      },
      snooze: {
        set: (ids: string[], until: string) => this.change(ids, (row) => void (row.snoozedUntil = until)),
        cancel: (ids: string[]) => this.change(ids, (row) => void (row.snoozedUntil = null), false),
      },
      labels: {
        list: () => box.labels,
        create: (name: string, color = "#3F86C4") => {
          if (!name.trim()) throw new Error("label-name-empty");
          if (box.labels.some((label) => label.name.toLowerCase() === name.toLowerCase())) {
            throw new Error("label-exists");
          }
          const createdAt = new Date().toISOString();
          const label = { id: `l${++this.lastId}new`, name, color, position: box.labels.length, createdAt };
          box.labels.push(label);
          this.emit("labels:changed", {});
          return label;
        },
        update: (id: string, patch: object) => {
          const label = box.labels.find((candidate) => candidate.id === id)!;
          Object.assign(label, patch);
          this.emit("labels:changed", {});
          return label;
        },
        delete: (id: string) => {
          box.labels = box.labels.filter((label) => label.id !== id);
          this.emit("labels:changed", {});
        },
        apply: (ids: string[], add: string[], remove: string[]) => {
          this.change(ids, (row) => {
            row.labels = [...new Set([...row.labels, ...add])].filter((id) => !remove.includes(id));
          });
          this.emit("labels:changed", {});
        },
      },
      categories: {
        counts: () => {
          const counts = Object.fromEntries(INBOX_CATEGORIES.map((name) => [name, 0])) as CategoryCounts;
          for (const row of this.matching({ role: "inbox" })) if (!row.flags.seen) counts[row.category]++;
          return counts;
        },
        move: (ids: string[], category: MessageSummary["category"]) =>
          this.change(ids, (row) => void (row.category = category)),
        always: () => 0,
        pending: () => 0,
        overrides: () => [],
      },
      tracking: {
        list: () => box.tracked,
        forMessage: (id: string) => {
          const messageId = this.find([id])[0]?.messageId;
          return box.tracked.find((tracked) => tracked.messageId === messageId) ?? null;
        },
      },
      bulk: {
        count: (scope: BulkScope) => {
          const token = `scope${++this.lastId}`;
          this.counted.set(token, scope);
          const total = this.scopeRows(scope).length;
          return { token, total, local: total, serverOnly: 0 };
        },
        run: (token: string, op: BulkProgress["op"]) => {
          const scope = this.counted.get(token);
          if (!scope) throw new Error("bulk: the selection is out of date — select again");
          const rows = this.scopeRows(scope);
          const ids = rows.map((row) => row.id);
          const jobId = `job${++this.lastId}`;
          const report = { jobId, op, total: rows.length, done: rows.length, failed: 0 };
          setTimeout(() => {
            if (op.kind === "archive" || op.kind === "trash") this.toRole(ids, op.kind);
            if (op.kind === "read") this.change(ids, (row) => void (row.flags.seen = true));
            if (op.kind === "deleteForever")
              this.change(ids, (row) => void (row.flags.deleted = true), false);
            this.emit("bulk:progress", { ...report, phase: "done" });
          }, 50);
          return { jobId, total: rows.length };
        },
      },
      blocking: {
        preview: (senders: { email: string; name: string }[]) => ({
          senders,
          existing: 3,
          domain: senders.length === 1 ? { domain: senders[0]!.email.split("@")[1]!, existing: 5 } : null,
          alreadyBlocked: [],
        }),
        block: (request: { senders: { email: string; name: string }[] }) => ({
          blocked: request.senders.map(({ email }) => email),
          names: request.senders.map(({ name, email }) => name || email),
          moved: 3,
        }),
        list: () => ({ entries: [], accounts: [] }),
      },
      cleanup: { status: () => Object.fromEntries(box.accounts.map(({ id }) => [id, "off"])) },
      risk: { known: () => ["suda@riverside.example", "jonas@bergundsohn.example"] },
      sorting: {
        status: () => ({ phase: "idle", done: 0, total: 0, counts: {}, screen: false, summary: null }),
        ack: () => {},
        background: () => {},
      },
      compose: {
        newDraft: (accountId: string) => this.newDraft(accountId),
        quoteFor: (messageId: string, mode: string) => {
          const message = this.find([messageId])[0]!;
          return this.newDraft(message.accountId, {
            to: mode === "forward" || !message.from ? [] : [message.from],
            subject: `${mode === "forward" ? "Fwd" : "Re"}: ${message.subject}`,
            html: `<p></p><blockquote>${message.snippet}</blockquote>`,
          });
        },
        saveDraft: (draft: Draft) => {
          this.drafts.set(draft.id, draft);
          return draft;
        },
        getDraft: (id: string) => this.drafts.get(id) ?? null,
        deleteDraft: (id: string) => void this.drafts.delete(id),
        openDraft: () => this.newDraft(box.accounts[0]!.id, { subject: "Offer for the summer house" }),
        discardMessage: () => {},
        send: (draft: Draft) => {
          this.drafts.set(draft.id, draft);
          return { undoUntil: new Date(Date.now() + 10_000).toISOString() };
        },
        cancelSend: () => true,
        changeFrom: (draft: Draft, accountId: string, identityEmail: string) => ({
          ...draft,
          accountId,
          identityEmail,
        }),
        suggest: (prefix: string) => this.suggest(prefix),
        pickFiles: () => [
          {
            filename: "Floor plan.pdf",
            mimeType: "application/pdf",
            path: "/home/me/plan.pdf",
            size: 1_840_000,
          },
          { filename: "Terrace.jpg", mimeType: "image/jpeg", path: "/home/me/terrace.jpg", size: 4_200_000 },
        ],
        pickImage: () => null,
        fileSizes: (paths: string[]) => paths.map(() => 50_000),
        saveFile: (filename: string, mimeType: string, bytes: Uint8Array) => ({
          filename,
          mimeType,
          path: `/compose/${filename}`,
          size: bytes.length,
        }),
        holdPictures: () => {},
        releasePictures: () => {},
        sizeLimit: () => ({ bytes: 26_214_400, source: "estimated", provider: null, domain: "example.com" }),
      },
      templates: { list: () => [], save: (template: object) => ({ ...template, id: `t${++this.lastId}` }) },
      attachments: { dataUrl: () => PICTURE, open: () => {}, preview: () => "external", saveAs: () => null },
      calendar: { response: () => null },
      reports: {
        status: () => ({ pending: [], sent: [] }),
        capture: () => null,
        discard: () => {},
      },
      appearance: { apply: () => ({ supported: false, osReducedTransparency: false, applied: "none" }) },
      security: {
        lockState: () => ({
          locked: this.locked,
          pinSet: true,
          helloAvailable: false,
          retryAfter: 0,
        }),
        unlockPin: (pin: string) => {
          if (pin !== "1234") return false;
          this.locked = false;
          this.emit("lock:changed", { locked: false });
          return true;
        },
        lock: () => {
          this.locked = true;
          this.emit("lock:changed", { locked: true });
        },
        rendererError: (report: { message?: string; stack?: string }) => {
          console.error(`reported: ${report.message}\n${report.stack ?? ""}`);
        },
        updateStatus: () => ({
          state: "idle",
          version: null,
          progress: null,
          error: null,
          feedUrl: null,
          checkedAt: null,
          currentVersion: "0.1.21",
          auto: false,
          prompt: { enabled: false, dismissed: null, requested: null },
          channel: "stable",
          important: null,
        }),
      },
      intro: { status: () => ({ show: false, variant: "welcome" }) },
      whatsNew: { status: () => ({ suppressed: true, seen: null, install: "fresh" }) },
      ai: { indexStatus: () => ({ enabled: false, running: false, indexed: 0, total: 0 }) },
    } as Methods;
  }
}

const OPEN_WHILE_LOCKED = [
  "security:lockState",
  "security:unlockPin",
  "security:rendererError",
  "settings:get",
  "shell:appVersion",
  "shell:features",
  "appearance:apply",
];

const PICTURE = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="480" height="320"><rect width="480" height="320" fill="#cfe4f7"/><path d="M0 250 140 130l90 80 110-120 140 160v70H0Z" fill="#5b9bd5"/><circle cx="380" cy="70" r="34" fill="#f5b83d"/></svg>',
)}`;
