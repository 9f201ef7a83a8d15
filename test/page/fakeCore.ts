import { ALLOWED_WHILE_LOCKED } from "../../src/bridge/channels";
import type { EventMap, EventName, MailBridge } from "../../src/bridge/contract";
import { type AppSettings, DEFAULT_SETTINGS } from "../../src/common/records/settings";
import { accountAnswers } from "./accountAnswers";
import { appAnswers } from "./appAnswers";
import { bulkAnswers } from "./bulkAnswers";
import { composeAnswers } from "./composeAnswers";
import { HeldMail } from "./heldMail";
import { labelAnswers } from "./labelAnswers";
import { mailAnswers } from "./mailAnswers";
import { type Mailbox, type MailboxSize, makeMailbox } from "./mailbox";

/** How a test or a picture wants the fake core to start; set on the page before its script runs. */
export interface FakeOptions extends MailboxSize {
  settings?: Partial<AppSettings>;
  locked?: boolean;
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
  settings: AppSettings;
  locked: boolean;
  private readonly listeners = new Map<string, Set<(payload: never) => void>>();
  private readonly answers: Answers;
  private lastId = 0;

  constructor(options: FakeOptions = {}) {
    this.box = makeMailbox(options);
    this.settings = { ...structuredClone(DEFAULT_SETTINGS), ...options.settings };
    this.locked = options.locked ?? false;
    const mail = new HeldMail(this);
    this.answers = {
      ...appAnswers(this),
      ...accountAnswers(this),
      ...mailAnswers(this, mail),
      ...labelAnswers(this, mail),
      ...bulkAnswers(this, mail),
      ...composeAnswers(this),
    };
  }

  emit<E extends EventName>(name: E, payload: EventMap[E]): void {
    for (const listener of this.listeners.get(name) ?? []) listener(structuredClone(payload) as never);
  }

  /** The object that the page knows as `mail`. */
  bridge(): MailBridge {
    const group = (name: string) =>
      new Proxy(
        {},
        {
          get:
            (_, method) =>
            (...args: unknown[]) =>
              this.request(name, String(method), args),
        },
      );
    return new Proxy({} as MailBridge, {
      get: (_, name) => (name === "on" ? this.on : group(String(name))),
      has: () => true,
    });
  }

  private async request(group: string, method: string, args: unknown[]): Promise<unknown> {
    const channel = `${group}:${method}`;
    this.requests.push({ channel, args });
    await new Promise((resolve) => setTimeout(resolve, 1));
    const fail = (reason: string) => new Error(`Error invoking remote method '${channel}': ${reason}`);
    if (this.locked && !ALLOWED_WHILE_LOCKED.includes(channel)) throw fail("locked");
    const answers = this.answers as Record<string, Record<string, (...args: unknown[]) => unknown>>;
    const answer = answers[group]?.[method];
    if (!answer) throw fail("the fake core does not know this request");
    try {
      return structuredClone(await answer(...structuredClone(args)));
    } catch (error) {
      throw fail(String(error));
    }
  }

  private readonly on = (name: string, listener: (payload: never) => void) => {
    const listeners = this.listeners.get(name) ?? new Set();
    this.listeners.set(name, listeners.add(listener));
    return () => listeners.delete(listener);
  };

  nextId(): number {
    return ++this.lastId;
  }
}
