import { setTimeout as sleep } from "node:timers/promises";
import type { Account } from "../../../common/records/accounts";
import { chunk } from "../../../core/bulk/bulkOps";
import { nextTurn } from "../../../core/turns";
import type { AiContext } from "../aiContext";
import { AiError } from "../aiError";
import { type EmbedSource, embedDocuments } from "./embedSource";
import { MailBodies } from "./mailBodies";

const EMBED_BATCH = 16;
const PAUSE_MS = 50;

export interface IndexProgress {
  done: number;
  total: number;
  bytes: number;
}

/** The functions are called for each batch, because the user can change the settings during a build. */
interface BuildOptions {
  accounts: Account[];
  isIncluded(accountId: string): boolean;
  /** Where texts may be sent now. */
  resolveSource(): EmbedSource | null;
  onProgress(): void;
}

interface BuildResult {
  error: string | null;
  /** Whether a later build may reach mail that this one couldn't. */
  isWorthRetrying: boolean;
}

/** Gives a vector to each message that has none. A build starts when it is created. */
export class IndexBuild {
  readonly result: Promise<BuildResult>;
  isStopped = false;
  isDiscarded = false;
  private readonly bodies: MailBodies;

  constructor(
    private readonly ai: AiContext,
    readonly progress: IndexProgress,
    private readonly options: BuildOptions,
  ) {
    this.bodies = new MailBodies(ai.engineContext);
    this.result = this.run();
  }

  /** Ends the build early. A batch that has already been sent is still stored. */
  stop(): void {
    this.isStopped = true;
  }

  /** Ends the build early, and stores nothing more. */
  discard(): void {
    this.isStopped = this.isDiscarded = true;
  }

  private async run(): Promise<BuildResult> {
    try {
      await nextTurn();
      for (const { id } of this.options.accounts) await this.addAccount(id);
      return { error: null, isWorthRetrying: this.bodies.hasUnreachableServer };
    } catch (error) {
      const isWorthRetrying = error instanceof AiError && error.retryable;
      return { error: (error as Error).message, isWorthRetrying };
    }
  }

  private async addAccount(accountId: string): Promise<void> {
    const missing = await this.ai.store.embeddings.listWithoutVector(accountId);
    for (const ids of chunk(missing, EMBED_BATCH)) {
      if (this.isStopped || !this.options.isIncluded(accountId)) return;
      const isAdded = await this.addBatch(ids);
      if (isAdded) this.options.onProgress();
      await (isAdded ? sleep(PAUSE_MS, undefined, { ref: false }) : nextTurn());
    }
  }

  /** Tries each message once, whether it gets a vector or not. False if there was none to try. */
  private async addBatch(ids: string[]): Promise<boolean> {
    const source = this.options.resolveSource();
    const mail = await this.readMail(ids, source?.outsideService === null);
    if (mail.length === 0 || this.isStopped) return false;
    const texts = mail.map(({ text }) => text);
    const embedded = source && (await embedDocuments(source, texts));
    if (!embedded) throw new AiError("invalid", "no-embeddings");
    if (this.isDiscarded) return false;
    const { model, vectors } = embedded;
    const newEmbeddings = mail.flatMap(({ message: { id, accountId } }, i) => {
      const vector = vectors[i];
      return vector ? [{ messageId: id, accountId, model, vector }] : [];
    });
    const { progress } = this;
    const stored = this.ai.store.embeddings.add(newEmbeddings);
    progress.done = Math.min(progress.done + stored, progress.total);
    progress.bytes += newEmbeddings.reduce((sum, { vector }) => sum + vector.length * 4, 0);
    return true;
  }

  private async readMail(ids: string[], isEmbeddedLocally: boolean) {
    const mail = [];
    for (const id of ids) {
      if (this.isStopped) break;
      const read = await this.bodies.load(id, isEmbeddedLocally);
      if (read) mail.push(read);
    }
    return mail;
  }
}
