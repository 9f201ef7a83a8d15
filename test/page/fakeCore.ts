import type { EventMap, EventName, MailBridge } from "../../src/bridge/contract";
import type { AccountInput } from "../../src/common/records/requests";
import { type AppSettings, DEFAULT_SETTINGS } from "../../src/common/records/settings";
import { composeAnswers } from "./composeAnswers";
import { mailAnswers } from "./mailAnswers";
import { type Mailbox, makeMailbox } from "./mailbox";

/** How a test or a picture wants the fake core to start; set on the page before its script runs. */
export interface FakeOptions {
  accounts?: number;
  messages?: number;
  settings?: Partial<AppSettings>;
  locked?: boolean;
  now?: number;
}

/** What a fake core answers, by group and method. */
export type Answers = {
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
  private readonly answers: Answers;
  private lastId = 0;

  constructor(options: FakeOptions = {}) {
    this.box = makeMailbox(options);
    this.settings = { ...structuredClone(DEFAULT_SETTINGS), ...options.settings };
    this.locked = options.locked ?? false;
    this.answers = this.allAnswers();
  }

  emit<E extends EventName>(name: E, payload: EventMap[E]): void {
    for (const listener of this.listeners.get(name) ?? []) listener(structuredClone(payload) as never);
  }

  /** The object that the page knows as `mail`. */
  bridge(): MailBridge {
    const answers = this.answers as Record<string, Record<string, (...args: unknown[]) => unknown>>;
    const request = async (group: string, method: string, args: unknown[]) => {
      const channel = `${group}:${method}`;
      this.requests.push({ channel, args });
      await new Promise((resolve) => setTimeout(resolve, 1));
      const fail = (reason: string) => new Error(`Error invoking remote method '${channel}': ${reason}`);
      if (this.locked && !OPEN_WHILE_LOCKED.includes(channel)) throw fail("locked");
      const handler = answers[group]?.[method];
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

  nextId(): number {
    return ++this.lastId;
  }

  private allAnswers(): Answers {
    const { box } = this;
    return {
      ...mailAnswers(this),
      ...composeAnswers(this),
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
          const account = { ...makeMailbox({ accounts: 1 }).accounts[0]!, id: `a${this.nextId()}new`, email };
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
      cleanup: { status: () => Object.fromEntries(box.accounts.map(({ id }) => [id, "off"])) },
      risk: { known: () => ["suda@riverside.example", "jonas@bergundsohn.example"] },
      sorting: {
        status: () => ({ phase: "idle", done: 0, total: 0, counts: {}, screen: false, summary: null }),
        ack: () => {},
        background: () => {},
      },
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
    } as Answers;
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
