import type { PendingReport, ReportQueueStatus, SentReport } from "../../common/records/reports";
import { SerialQueue } from "../../common/serialQueue";
import { MINUTE_MS } from "../../common/time";
import { type Report, ReportError } from "./postReport";

/** The delay after each failed attempt; the last one applies to all further attempts. */
const BACKOFF_MS = [30_000, MINUTE_MS, 5 * MINUTE_MS, 15 * MINUTE_MS, 60 * MINUTE_MS];
const WAITING_MAX = 20;
const SENT_MAX = 10;
const PREVIEW_LENGTH = 80;

interface QueuedReport extends Omit<PendingReport, "preview"> {
  payload: Report;
}

export interface QueueState {
  items: QueuedReport[];
  sent: SentReport[];
}

/** Stores the queue across restarts. */
export interface QueueFile {
  load(): Promise<QueueState>;
  save(state: QueueState): Promise<void>;
}

export class QueueFullError extends Error {
  constructor() {
    super("Too many reports are waiting to be sent.");
  }
}

const newReportId = () =>
  `r${Date.now().toString(36)}${Math.random().toString(36).slice(2, 8).padEnd(6, "0")}`;
const isoTimeIn = (ms: number) => new Date(Date.now() + ms).toISOString();
const reasonOf = ({ status, code }: ReportError) => (status === 0 ? "offline" : `${status} ${code}`);

/** Reports that the service could not accept yet, retried with growing delays. */
export class ReportQueue {
  private currentFlush: Promise<SentReport[]> | null = null;
  private readonly changes = new SerialQueue();
  /** New reports that are still waiting for a response. */
  private readonly inFlight = new Set<Report>();
  /** The file's contents. Screenshots make it large, so it is read only once. */
  private state: Promise<QueueState> | null = null;

  constructor(
    private readonly file: QueueFile,
    private readonly post: (report: Report) => Promise<string>,
    private readonly backoffMs: readonly number[] = BACKOFF_MS,
  ) {}

  /** The report's number; null when it is queued for later. Rejects when the service refuses it. */
  async submit(report: Report): Promise<string | null> {
    this.inFlight.add(report);
    const outcome = await this.post(report).catch((error: ReportError) => error);
    this.inFlight.delete(report);
    if (typeof outcome === "string") {
      const sent = { id: newReportId(), number: outcome, queued: false };
      // The report has arrived, even if recording that fails.
      await this.change((state) => addSentReport(state, sent)).catch((error) =>
        console.error("[report]", error),
      );
      return outcome;
    }
    if (!outcome.retryable) throw outcome;
    await this.enqueue(report, reasonOf(outcome));
    return null;
  }

  /** Called on quitting: reports without a response yet are retried after the next start. */
  async enqueueInFlight(): Promise<void> {
    for (const report of this.inFlight) {
      await this.enqueue(report, "offline").catch((error) => console.error("[report]", error));
    }
  }

  private enqueue(payload: Report, lastError: string): Promise<void> {
    return this.change(({ items }) => {
      if (items.length >= WAITING_MAX) throw new QueueFullError();
      items.push({
        id: newReportId(),
        createdAt: new Date().toISOString(),
        payload,
        attempts: 1,
        nextAttemptAt: isoTimeIn(this.backoffAfter(1)),
        lastError,
        state: "pending",
      });
    });
  }

  /**
   * Sends the reports that are due, or all with `force`. Returns those that arrived; a call during
   * another one joins it.
   */
  flush(force = false): Promise<SentReport[]> {
    this.currentFlush ??= this.sendDueReports(force).finally(() => {
      this.currentFlush = null;
    });
    return this.currentFlush;
  }

  async retry(id: string): Promise<SentReport[]> {
    // A flush in progress may already have skipped this report.
    await this.currentFlush?.catch(() => {});
    const isHere = await this.change(({ items }) => {
      const item = items.find((one) => one.id === id);
      if (item) Object.assign(item, { state: "pending", nextAttemptAt: isoTimeIn(0) });
      return item !== undefined;
    });
    return isHere ? this.flush() : [];
  }

  remove(id: string): Promise<void> {
    return this.change((state) => {
      state.items = state.items.filter((item) => item.id !== id);
    });
  }

  /** Milliseconds until the next one is due; null when none waits. */
  async nextDueIn(): Promise<number | null> {
    const { items } = await this.load();
    const times = items
      .filter(({ state }) => state === "pending")
      .map((item) => Date.parse(item.nextAttemptAt));
    return times.length > 0 ? Math.max(0, Math.min(...times) - Date.now()) : null;
  }

  async status(): Promise<ReportQueueStatus> {
    const { items, sent } = await this.load();
    const pending = items.map(({ payload, ...item }) => ({
      ...item,
      preview: payload.text.trim().split(/\r?\n/, 1)[0]!.slice(0, PREVIEW_LENGTH),
    }));
    return { pending, sent };
  }

  private load(): Promise<QueueState> {
    this.state ??= this.file.load();
    return this.state;
  }

  private async sendDueReports(force: boolean): Promise<SentReport[]> {
    const arrived: SentReport[] = [];
    for (const { id } of (await this.load()).items) {
      const item = (await this.load()).items.find((one) => one.id === id);
      const isDue = item?.state === "pending" && (force || Date.parse(item.nextAttemptAt) <= Date.now());
      if (!item || !isDue) continue;
      const outcome = await this.post(item.payload).catch((error: ReportError) => error);
      const sent = await this.change((state) => this.recordOutcome(state, id, outcome));
      if (sent) arrived.push(sent);
      // Without a network there is no point in trying the others.
      if (outcome instanceof ReportError && outcome.status === 0) break;
    }
    return arrived;
  }

  /** The user may have removed the report while it was on its way. */
  private recordOutcome(state: QueueState, id: string, outcome: string | ReportError): SentReport | null {
    const item = state.items.find((one) => one.id === id);
    if (!item) return null;
    if (typeof outcome === "string") {
      state.items = state.items.filter((one) => one !== item);
      return addSentReport(state, { id, number: outcome, queued: true });
    }
    item.attempts += 1;
    item.lastError = reasonOf(outcome);
    if (outcome.retryable) item.nextAttemptAt = isoTimeIn(this.backoffAfter(item.attempts));
    else item.state = "failed";
    return null;
  }

  private backoffAfter(attempts: number): number {
    return this.backoffMs[Math.min(attempts, this.backoffMs.length) - 1]!;
  }

  /** Applies changes one at a time, each to the file's latest state. */
  private change<T>(edit: (state: QueueState) => T): Promise<T> {
    return this.changes.run(async () => {
      const { items, sent } = await this.load();
      const state = { items: items.map((item) => ({ ...item })), sent };
      const result = edit(state);
      await this.file.save(state);
      this.state = Promise.resolve(state);
      return result;
    });
  }
}

function addSentReport(state: QueueState, sent: Omit<SentReport, "sentAt">): SentReport {
  const entry = { ...sent, sentAt: new Date().toISOString() };
  state.sent = [entry, ...state.sent.filter(({ id }) => id !== sent.id)].slice(0, SENT_MAX);
  return entry;
}
