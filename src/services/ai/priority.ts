import { normalizeSender } from "../../common/addresses";
import { ownAddresses } from "../../common/identities";
import type { Account } from "../../common/records/accounts";
import type { AiLabel, SortStatus } from "../../common/records/ai";
import type { MessageSummary } from "../../common/records/messages";
import { inBackground } from "../../engine/context";
import type { AiContext } from "./aiContext";
import { AiError } from "./aiError";
import { allowedAccounts, requireAllowed } from "./allowed";
import { addressText, previewOf } from "./mailText";
import { parseClassify } from "./prompts/answers";
import type { AiCall, MessageToLabel } from "./prompts/features";

const AT_ONCE = 20;
const QUIET_MS = 4000;
const BACKFILLED_KEY = "ai.sort.backfilled";

/** Addresses that many people get mail from. */
const BULK_SENDER = /no-?reply|newsletter|news@|digest|notifications?@|marketing|promo/i;

/** New mail is labelled automatically; existing mail only when the user starts it. */
type Origin = Pick<AiCall, "unasked">;

/** Asks a model which inbox mail needs a reply and which can wait. */
export class PriorityInbox {
  /** New mail by account, until a burst of it is over. */
  private arrived = new Map<string, Set<string>>();
  private timer: NodeJS.Timeout | undefined;
  /** New mail and the run over old mail take turns with the model. */
  private latest: Promise<unknown> = Promise.resolve();
  private run = { running: false, done: 0, total: 0, labelled: 0, error: null as string | null };
  /** The last count of inbox mail without a label. */
  private pending = 0;
  private isStopped = false;

  constructor(private readonly ai: AiContext) {}

  get isOn(): boolean {
    const { enabled, priorityInbox } = this.ai.preferences;
    return enabled && priorityInbox;
  }

  newMail(accountId: string, messages: readonly MessageSummary[]): void {
    if (!this.isOn || messages.length === 0) return;
    const waiting = this.arrived.get(accountId) ?? new Set();
    for (const { id } of messages) waiting.add(id);
    this.arrived.set(accountId, waiting);
    clearTimeout(this.timer);
    this.timer = setTimeout(() => inBackground(() => this.labelArrived()), QUIET_MS);
    this.timer.unref();
  }

  private async labelArrived(): Promise<void> {
    const arrived = this.arrived;
    this.arrived = new Map();
    for (const [accountId, ids] of arrived) {
      const [account] = this.isOn ? allowedAccounts(this.ai.store, accountId) : [];
      if (!account) continue;
      const messages = this.ai.store.getMessages([...ids]);
      const inInbox = messages.filter((message) => this.isInInbox(message));
      for (const chunk of inChunks(inInbox)) {
        // Mail that stays unlabelled waits for the next run over all mail.
        await this.label(account, chunk, { unasked: true }).catch(({ kind }) =>
          console.warn("[ai] new mail without labels:", kind),
        );
      }
    }
  }

  private isInInbox({ folderId, flags }: MessageSummary): boolean {
    return !flags.deleted && this.ai.store.getFolder(folderId)?.role === "inbox";
  }

  /** Waits for earlier batches, then resolves with the number of labels given. */
  private label(account: Account, messages: readonly MessageSummary[], origin: Origin): Promise<number> {
    const labelled = this.latest.then(() => this.labelNow(account, messages, origin));
    this.latest = labelled.catch(() => {});
    return labelled;
  }

  private async labelNow(
    account: Account,
    messages: readonly MessageSummary[],
    origin: Origin,
  ): Promise<number> {
    const { store, emit } = this.ai;
    const left = messages.filter(({ id }) => !store.ai.getLabel(id));
    if (left.length === 0 || !this.isOn || this.ai.isClosed) return 0;
    requireAllowed(store, "classify", account.id);
    const rows = left.map((message) => asRow(account, message, previewOf(this.ai.engine, message)));
    // Small models do well on one message and badly on twenty.
    const batches = this.ai.preferences.mode === "local" ? rows.map((row) => [row]) : [rows];
    const labels = [];
    for (const batch of batches) labels.push(...(await this.classifyReadable(batch, origin)));
    if (this.ai.isClosed) return 0;
    const count = store.ai.setLabels(labels.map((label) => ({ ...label, accountId: account.id })));
    if (count > 0) emit("ai:labels", { accountId: account.id, count });
    return count;
  }

  /** One message that a provider refuses must not keep the others from being labelled. */
  private async classifyReadable(
    messages: MessageToLabel[],
    origin: Origin,
  ): Promise<Omit<AiLabel, "accountId">[]> {
    try {
      return await this.classify(messages, origin);
    } catch (error) {
      if (!(error instanceof AiError) || error.kind !== "content") throw error;
      if (messages.length === 1) return [];
      const labels = [];
      for (const message of messages) labels.push(...(await this.classifyReadable([message], origin)));
      return labels;
    }
  }

  private async classify(messages: MessageToLabel[], { unasked }: Origin) {
    const oneWord = this.ai.preferences.mode === "local";
    const { text, model } = await this.ai.ask({
      feature: "classify",
      input: { messages, ...(oneWord && { oneWord }) },
      tier: "cheap",
      unasked,
    });
    const labels = parseClassify(
      text,
      messages.map(({ id }) => id),
    );
    return labels.map(({ id, label, confidence }) => ({ messageId: id, label, confidence, model }));
  }

  /** Labels the mail that was in the inbox already; the user starts it once. */
  async sortExisting(accountId?: string): Promise<SortStatus> {
    if (!this.isOn) throw new AiError("disabled", "Priority sorting is off on the AI page.");
    requireAllowed(this.ai.store, "classify", accountId);
    if (this.run.running) return this.status();
    this.isStopped = false;
    this.run = { running: true, done: 0, total: 0, labelled: 0, error: null };
    this.pending = 0;
    const waiting: { account: Account; ids: string[] }[] = [];
    for (const account of allowedAccounts(this.ai.store)) {
      const ids = await this.ai.store.ai.unlabelledInbox(account.id);
      this.pending += ids.length;
      if (accountId === undefined || accountId === account.id) waiting.push({ account, ids });
    }
    this.run.total = waiting.reduce((sum, { ids }) => sum + ids.length, 0);
    const status = this.tell();
    inBackground(() => this.sortAll(waiting));
    return status;
  }

  private async sortAll(waiting: readonly { account: Account; ids: string[] }[]): Promise<void> {
    try {
      for (const { account, ids } of waiting) {
        for (const chunk of inChunks(ids)) {
          if (this.isStopped) break;
          const messages = this.ai.store.getMessages(chunk);
          const labelled = await this.label(account, messages, { unasked: false });
          this.run.labelled += labelled;
          this.pending -= labelled;
          this.run.done += chunk.length;
          if (!this.ai.isClosed) this.tell();
        }
      }
      if (!this.isStopped) this.ai.store.setKv(BACKFILLED_KEY, true);
    } catch (error) {
      this.run.error = (error as Error).message;
    }
    this.run.running = false;
    if (!this.ai.isClosed) this.tell();
  }

  /** The batch that a model is working on is still finished. */
  stop(): Promise<SortStatus> {
    this.isStopped = true;
    return this.status();
  }

  /** Called when priority sorting is switched off or the program quits. */
  forget(): void {
    clearTimeout(this.timer);
    this.arrived.clear();
    this.isStopped = true;
  }

  async status(): Promise<SortStatus> {
    if (this.isOn && !this.run.running) {
      let pending = 0;
      for (const { id } of allowedAccounts(this.ai.store)) {
        pending += (await this.ai.store.ai.unlabelledInbox(id)).length;
      }
      if (!this.run.running) this.pending = pending;
    }
    return this.view();
  }

  private view(): SortStatus {
    const { isOn } = this;
    const backfilled = this.ai.store.getKv(BACKFILLED_KEY, false);
    return { ...this.run, enabled: isOn, pending: isOn ? this.pending : 0, backfilled };
  }

  private tell(): SortStatus {
    const status = this.view();
    this.ai.emit("ai:sort", status);
    return status;
  }
}

function asRow(account: Account, message: MessageSummary, snippet: string): MessageToLabel {
  const own = ownAddresses([account]);
  return {
    id: message.id,
    from: addressText(message.from),
    subject: message.subject,
    snippet,
    isList: BULK_SENDER.test(message.from?.email ?? ""),
    toMe: message.to.some((address) => own.has(normalizeSender(address.email))),
  };
}

function* inChunks<T>(items: readonly T[]): Generator<T[]> {
  for (let at = 0; at < items.length; at += AT_ONCE) yield items.slice(at, at + AT_ONCE);
}
