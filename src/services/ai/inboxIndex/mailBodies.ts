import type { MessageSummary } from "../../../common/records/messages";
import type { EngineContext } from "../../../engine/context";
import { addressText, storedText } from "../mailText";

const TEXT_LENGTH = 2000;
/** Larger messages that aren't stored yet are indexed by subject and sender only. */
const DOWNLOAD_BYTES_MAX = 256 * 1024;
/** An account's server is skipped after this many failures in a row. */
const FAILURES_MAX = 3;

/** Provides the texts to embed. Missing bodies are downloaded one at a time. */
export class MailBodies {
  private readonly failures = new Map<string, number>();

  constructor(private readonly context: EngineContext) {}

  /** Whether messages were skipped that may be downloadable the next time the index is built. */
  get hasUnreachableServer(): boolean {
    return [...this.failures.values()].some((count) => count >= FAILURES_MAX);
  }

  /** Null if the message is gone or its body is unavailable. Encrypted text stays on this computer. */
  async load(
    id: string,
    isEmbeddedLocally: boolean,
  ): Promise<{ message: MessageSummary; text: string } | null> {
    const message = this.context.store.getMessage(id);
    if (!message || message.flags.deleted) return null;
    const isLarge = message.size > DOWNLOAD_BYTES_MAX;
    if (!message.bodyCached && !isLarge && !(await this.download(message))) return null;
    const text = storedText(this.context, message, { staysLocal: isEmbeddedLocally });
    return { message, text: embeddingText(message, text) };
  }

  private async download({ id, accountId }: MessageSummary): Promise<boolean> {
    const failures = this.failures.get(accountId) ?? 0;
    if (failures >= FAILURES_MAX) return false;
    try {
      await this.context.worker(accountId).fetchBody(id, { skipsListRefresh: true });
      this.failures.delete(accountId);
      return true;
    } catch {
      this.failures.set(accountId, failures + 1);
      return false;
    }
  }
}

export const embeddingText = ({ subject, from }: Pick<MessageSummary, "subject" | "from">, body: string) =>
  `Subject: ${subject}\nFrom: ${addressText(from)}\n${body.replace(/\s+/g, " ").trim().slice(0, TEXT_LENGTH)}`;
