import { setTimeout as sleep } from "node:timers/promises";
import type { Handlers } from "../../bridge/contract";
import type { Account } from "../../common/records/accounts";
import { type CategoryCounts, INBOX_CATEGORIES, type SortingState } from "../../common/records/categories";
import { zeroCategoryCounts } from "../../core/categories/categoryCounts";
import { clearSortedMarker, sortAccount, sortedMarker } from "../../core/categories/firstSorting";
import { type EngineContext, type EngineService, inBackground } from "../context";
import type { Feature } from "../feature";
import { redrawInboxes } from "../mail/affectedMail";

const PAUSE_MS = 10;
const SCREEN_MIN = 1000;
const EVENT_MS = 100;
const FIRST_SYNC_WAIT_MS = 120_000;
const WORKER_WAIT_MS = 10_000;

/** Tuning of an account's first sorting, for automated runs and slow machines. */
export interface SortTuning {
  chunk?: number;
  pauseMs?: number;
  /** The number of messages from which the window shows a dedicated screen. */
  screenMin?: number;
  /** Decides from local data, without fetching headers from the server. */
  offline?: boolean;
}

/** Sorts each account's existing mail into the inbox tabs, once. */
export class Sorting implements EngineService {
  private state: SortingState = {
    phase: "idle",
    done: 0,
    total: 0,
    counts: zeroCategoryCounts(),
    screen: false,
    summary: null,
  };
  private readonly queue: string[] = [];
  /** New accounts, whose mail must be downloaded first. */
  private readonly waitFor = new Set<string>();
  private readonly cancelled = new Set<string>();
  private isRunning = false;
  private isStopped = false;
  private isScreenDismissed = false;
  private lastEventAt = 0;
  /** Totals for the accounts that the current run has finished. */
  private finished = { total: 0, counts: zeroCategoryCounts() };

  constructor(private readonly context: EngineContext) {}

  start(): void {
    const { store } = this.context;
    for (const { id } of store.listAccounts()) {
      if (!sortedMarker(store, id)) this.enqueue(id);
    }
  }

  stop(): void {
    this.isStopped = true;
  }

  onAccountAdded({ id }: Account): void {
    this.waitFor.add(id);
    this.enqueue(id);
  }

  onAccountRemoved(accountId: string): void {
    this.unqueue(accountId);
    this.cancelled.add(accountId);
    clearSortedMarker(this.context.store, accountId);
  }

  requests() {
    return {
      status: () => this.state,
      background: () => {
        this.isScreenDismissed = true;
        this.set({ screen: false });
      },
      ack: () => this.set({ summary: null, ...(!this.isRunning && { phase: "idle", screen: false }) }),
    } satisfies Handlers["sorting"];
  }

  private enqueue(accountId: string): void {
    if (!this.queue.includes(accountId)) this.queue.push(accountId);
    inBackground(() => this.run());
  }

  private unqueue(accountId: string): void {
    const at = this.queue.indexOf(accountId);
    if (at >= 0) this.queue.splice(at, 1);
  }

  /** Works through the queue; accounts added meanwhile are sorted in the same run. */
  private async run(): Promise<void> {
    if (this.isRunning || this.isStopped) return;
    this.isRunning = true;
    this.isScreenDismissed = false;
    this.finished = { total: 0, counts: zeroCategoryCounts() };
    let sorted = 0;
    try {
      for (let next = this.queue[0]; next && !this.isStopped; next = this.queue[0]) {
        if (await this.sort(next)) sorted++;
        this.unqueue(next);
      }
    } finally {
      this.isRunning = false;
      if (!this.isStopped && sorted > 0) {
        const { total, counts } = this.finished;
        this.set({ phase: "done", done: total, total, counts, summary: this.finished });
      } else if (!this.isStopped) this.set({ phase: "idle", screen: false });
    }
  }

  /** False when the account is gone, or its sorting failed: the next start then tries again. */
  private async sort(accountId: string): Promise<boolean> {
    const { store } = this.context;
    this.cancelled.delete(accountId);
    if (this.waitFor.has(accountId)) {
      this.set({ phase: "waiting", summary: null });
      await Promise.race([this.waitForFirstSync(accountId), sleep(FIRST_SYNC_WAIT_MS, null, { ref: false })]);
      this.waitFor.delete(accountId);
    }
    const isOver = () => this.isStopped || this.cancelled.has(accountId);
    if (isOver() || !store.getAccount(accountId)) return false;

    const { chunk, pauseMs = PAUSE_MS, offline } = this.tuning;
    const marker = await sortAccount(store, accountId, {
      ...(chunk && { chunk }),
      ...(!offline && {
        fetchHeaders: async (folderId, remoteIds) =>
          this.context.worker(accountId).fetchHeaders(folderId, remoteIds),
      }),
      pause: () => sleep(pauseMs),
      cancelled: isOver,
      onProgress: (progress) => this.showProgress(progress),
    }).catch((error) => {
      console.warn("[main] first sorting", error);
      return null;
    });
    if (!marker) return false;
    this.finished = {
      total: this.finished.total + marker.total,
      counts: sum(this.finished.counts, marker.counts),
    };
    redrawInboxes(this.context, [accountId]);
    return true;
  }

  private showProgress(account: { done: number; total: number; counts: CategoryCounts }): void {
    const total = this.finished.total + account.total;
    const isLarge = total >= (this.tuning.screenMin ?? SCREEN_MIN);
    const isEdge = account.done === 0 || account.done === account.total;
    this.set(
      {
        phase: "sorting",
        done: this.finished.total + account.done,
        total,
        counts: sum(this.finished.counts, account.counts),
        summary: null,
        screen: !this.isScreenDismissed && (isLarge || this.state.screen),
      },
      isEdge,
    );
  }

  /** Resolves when the first pass has ended, even in failure; at once if the account never gets a worker. */
  private async waitForFirstSync(accountId: string): Promise<void> {
    const { workers } = this.context;
    const end = Date.now() + WORKER_WAIT_MS;
    while (!workers.has(accountId) && Date.now() < end) await sleep(100, null, { ref: false });
    await workers.get(accountId)?.firstSync;
  }

  private get tuning(): SortTuning {
    return this.context.deps.testOverrides?.sorting ?? {};
  }

  /** Minor progress gets no event of its own and is sent with the next one. */
  private set(patch: Partial<SortingState>, isImportant = true): void {
    this.state = { ...this.state, ...patch };
    if (!isImportant && Date.now() - this.lastEventAt < EVENT_MS) return;
    this.lastEventAt = Date.now();
    this.context.emit("sorting:status", this.state);
  }
}

function sum(one: CategoryCounts, other: CategoryCounts): CategoryCounts {
  return Object.fromEntries(INBOX_CATEGORIES.map((tab) => [tab, one[tab] + other[tab]])) as CategoryCounts;
}

export function sortingFeature(context: EngineContext) {
  const sorting = new Sorting(context);
  return { services: [sorting], requests: { sorting: sorting.requests() } } satisfies Feature;
}
