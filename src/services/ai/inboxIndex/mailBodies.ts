import type { MessageSummary } from "../../../common/records/messages";
import type { EngineContext } from "../../../engine/context";
import { addressText, storedText } from "../mailText";

const TEXT_LENGTH = 2000;
/** Of larger letters that aren't here, the subject and the sender must do. */
const DOWNLOADED_BYTES = 256 * 1024;
/** After so many failures in a row an account's server is left alone. */
const PATIENCE = 3;

/** The texts that vectors are made of. Bodies that aren't here are downloaded, one after another. */
export class MailBodies {
  private readonly failures = new Map<string, number>();

  constructor(private readonly context: EngineContext) {}

  /** Letters were left out that a later build can have. */
  get areServersMissing(): boolean {
    return [...this.failures.values()].some((count) => count >= PATIENCE);
  }

  /** Null for a message that has gone, or whose body can't be had now. Encrypted text stays on this computer. */
  async textOf(
    id: string,
    isEmbeddedHere: boolean,
  ): Promise<{ message: MessageSummary; text: string } | null> {
    const message = this.context.store.getMessage(id);
    if (!message || message.flags.deleted) return null;
    const isLarge = message.size > DOWNLOADED_BYTES;
    if (!message.bodyCached && !isLarge && !(await this.download(message))) return null;
    const text = storedText(this.context, message, { staysHere: isEmbeddedHere });
    return { message, text: embeddingText(message, text) };
  }

  private async download({ id, accountId }: MessageSummary): Promise<boolean> {
    const failures = this.failures.get(accountId) ?? 0;
    if (failures >= PATIENCE) return false;
    try {
      await this.context.worker(accountId).fetchBody(id, { isQuiet: true });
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
