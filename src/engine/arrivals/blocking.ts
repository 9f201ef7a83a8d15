import type { Handlers } from "../../bridge/contract";
import { normalizeSender } from "../../common/addresses";
import { ownAddresses } from "../../common/identities";
import type { Account } from "../../common/records/accounts";
import type {
  BlockEntry,
  BlockPreview,
  BlockRequest,
  BlockResult,
  SieveState,
} from "../../common/records/blocking";
import type { MessageRef, MessageSummary } from "../../common/records/messages";
import { blockPattern, senderDomain } from "../../core/blocking/blockPattern";
import { nowIso } from "../../core/ids";
import type { EngineContext, EngineService } from "../context";
import type { Feature } from "../feature";
import { ActionLog } from "../mail/actionLog";
import { idsOf } from "../mail/affectedMail";
import { moveMail, moveTo } from "../mail/changeMail";
import { StepRunner } from "../mail/stepRunner";
import type { Inverse } from "../undoStack";

/** The filters on the accounts' mail servers, which block senders even while this program is closed. */
export interface ServerFilters {
  onBlockListChanged(): void;
  stateOf(account: Account): SieveState;
}

/** Keeps mail of blocked senders out of the inboxes. One list serves all accounts. */
export class Blocking implements EngineService {
  constructor(
    private readonly context: EngineContext,
    private readonly filters: ServerFilters,
  ) {}

  /** Returns the mail of all other senders. Without a Trash folder blocked mail stays, but isn't announced. */
  async onInboxArrivals(accountId: string, arrivals: MessageSummary[]): Promise<MessageSummary[]> {
    const { store } = this.context;
    const trash = store.findFolderByRole(accountId, "trash");
    const blocked = new Set(arrivals.filter(({ from }) => store.blocks.isBlocked(from)));
    if (!trash || blocked.size === 0) return arrivals;
    try {
      moveTo(this.context, store.getMessages(idsOf([...blocked])), trash);
    } catch (error) {
      console.warn("[main] blocked senders", error);
      return arrivals;
    }
    return arrivals.filter((message) => !blocked.has(message));
  }

  requests(): Handlers["blocking"] {
    const { store } = this.context;
    return {
      preview: (senders) => this.preview(senders),
      block: (request) => this.block(request),
      unblock: (pattern) => {
        const entry = store.blocks.get(pattern);
        if (entry) {
          store.blocks.remove(pattern);
          this.announceChange();
        }
        return entry;
      },
      restore: (entry) => {
        store.blocks.add(entry);
        this.announceChange();
      },
      list: () => {
        const accounts = store.listAccounts().map((account) => this.filters.stateOf(account));
        const accountsWith = (pattern: string) =>
          accounts.filter(({ state, patterns }) => state === "server" && patterns.includes(pattern));
        const entries = store.blocks.list().map((entry) => ({
          ...entry,
          onServer: accountsWith(entry.pattern).map(({ accountId }) => accountId),
        }));
        return { entries, accounts };
      },
    };
  }

  private async preview(requested: BlockRequest["senders"]): Promise<BlockPreview> {
    const own = ownAddresses(this.context.store.listAccounts());
    const senders = new Map<string, string>();
    for (const { email, name } of requested) {
      // Without its plus tag, so that a sender's tagged addresses count as one.
      const address = normalizeSender(email);
      if (address && !own.has(address) && !senders.has(address)) senders.set(address, name.trim());
    }
    const addresses = [...senders.keys()];
    const [single] = addresses;
    // Null for a domain that can't be blocked, such as that of a free mail service.
    const domain = single && addresses.length === 1 ? blockPattern(single, "domain") : null;
    const isOwn = [...own].some((address) => senderDomain(address) === domain);
    return {
      senders: [...senders].map(([email, name]) => ({ email, name })),
      existing: await this.countFrom(addresses, "address"),
      domain: domain && !isOwn ? { domain, existing: await this.countFrom([domain], "domain") } : null,
    };
  }

  /** Counts the mail that new blocks would delete. An existing block deletes nothing when it is added again. */
  private async countFrom(patterns: string[], kind: BlockEntry["kind"]): Promise<number> {
    const { blocks } = this.context.store;
    const added = patterns.filter((pattern) => !blocks.get(pattern));
    const entries = added.map((pattern) => ({ pattern, kind, name: "", createdAt: "" }));
    return (await blocks.messagesFrom(entries)).length;
  }

  private async block(request: BlockRequest): Promise<BlockResult> {
    const { store, undo } = this.context;
    const entries = this.entriesFor(request);
    const added = entries.filter((entry) => store.blocks.add(entry));
    if (added.length > 0) {
      const putBack = request.deleteExisting
        ? await this.toTrash(await store.blocks.messagesFrom(added))
        : null;
      undo.push(async () => {
        for (const { pattern } of added) store.blocks.remove(pattern);
        await putBack?.();
        this.announceChange();
      });
    }
    this.announceChange();
    return {
      blocked: added.map(({ pattern }) => pattern),
      names: entries.map(({ kind, pattern, name }) => (kind === "domain" ? `@${pattern}` : name || pattern)),
    };
  }

  /** A whole domain is only offered for a single sender. The user's own addresses can't be blocked. */
  private entriesFor({ senders, domain }: BlockRequest): BlockEntry[] {
    const own = ownAddresses(this.context.store.listAccounts());
    const kind = domain && senders.length === 1 ? "domain" : "address";
    return senders.flatMap(({ email, name }) => {
      const address = normalizeSender(email);
      const pattern = address && !own.has(address) && blockPattern(address, kind);
      if (!pattern) return [];
      return [{ pattern, kind, name: kind === "address" ? name.trim() : "", createdAt: nowIso() }];
    });
  }

  /** Returns a function that moves the mail back. */
  private async toTrash(mail: MessageRef[]): Promise<Inverse> {
    const { context } = this;
    const log = new ActionLog();
    const steps = new StepRunner(context);
    await steps.changeInBatches(mail, (part) =>
      moveMail(context, context.store.getMessages(idsOf(part)), { kind: "trash" }, log, "skip"),
    );
    await steps.announceFolders();
    return () => steps.runAll(log.undo.map(({ inverse }) => inverse));
  }

  private announceChange(): void {
    this.context.emit("blocking:changed", {});
    this.filters.onBlockListChanged();
  }
}

export function blockingFeature(context: EngineContext, filters: ServerFilters) {
  const blocking = new Blocking(context, filters);
  return { services: [blocking], requests: { blocking: blocking.requests() } } satisfies Feature;
}
