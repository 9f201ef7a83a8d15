import { aiSwitchOn } from "../../common/aiSwitches";
import type { MessageSummary } from "../../common/records/messages";
import { SerialQueue } from "../../common/serialQueue";
import { chunk } from "../../core/bulk/bulkOps";
import { inBackground } from "../../engine/context";
import type { AiContext } from "./aiContext";
import { aiAllowedAccounts } from "./allowed";
import { LABEL_BATCH, labelMessages } from "./labelMail";
import { PrioritySorting } from "./prioritySorting";

const DEBOUNCE_MS = 4000;

/** Labels inbox mail by what needs a reply and what can wait. These labels are separate from the user's own. */
export class PriorityInbox {
  /** New mail and the sorting of old mail take turns with the model. */
  private readonly queue = new SerialQueue();
  readonly prioritySorting: PrioritySorting;
  /** New mail by account, until a burst of it is over. */
  private arrived = new Map<string, Set<string>>();
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly ai: AiContext) {
    this.prioritySorting = new PrioritySorting(ai, this.queue);
  }

  get isOn(): boolean {
    return aiSwitchOn(this.ai.preferences, "priorityInbox");
  }

  onNewMail(accountId: string, messages: readonly MessageSummary[]): void {
    if (!this.isOn || messages.length === 0) return;
    const waiting = this.arrived.get(accountId) ?? new Set();
    for (const { id } of messages) waiting.add(id);
    this.arrived.set(accountId, waiting);
    clearTimeout(this.timer);
    this.timer = setTimeout(() => inBackground(() => this.labelArrived()), DEBOUNCE_MS);
    this.timer.unref();
  }

  private async labelArrived(): Promise<void> {
    const arrived = this.arrived;
    this.arrived = new Map();
    for (const [accountId, ids] of arrived) {
      const [account] = this.isOn ? aiAllowedAccounts(this.ai.store, accountId) : [];
      if (!account) continue;
      const messages = this.ai.store.getMessages([...ids]);
      const inInbox = messages.filter((message) => this.isInInbox(message));
      for (const batch of chunk(inInbox, LABEL_BATCH)) {
        // Mail that stays unlabelled waits until the user sorts the inbox.
        await this.queue
          .run(() => labelMessages(this.ai, account, batch, { unasked: true }))
          .catch(({ kind }) => console.warn("[ai] new mail without labels:", kind));
      }
    }
  }

  private isInInbox({ folderId, flags }: MessageSummary): boolean {
    return !flags.deleted && this.ai.store.getFolder(folderId)?.role === "inbox";
  }

  /** Called when priority sorting is switched off or the program quits. */
  cancelAll(): void {
    clearTimeout(this.timer);
    this.arrived.clear();
    this.prioritySorting.stop();
  }
}
