import { BlockStore } from "../blocking/blockStore";
import { CategoryStore } from "../categories/categoryStore";
import { ContactStore } from "../contacts/contactStore";
import { LabelStore } from "../labels/labelStore";
import { RiskStore } from "../risk/riskStore";
import { Store } from "../store/store";
import { OutboxCache } from "./outboxCache";

/**
 * The store that mail queries use: it assigns a message its tab, verdict and people as the message is
 * written.
 */
export class MailStore extends Store {
  readonly outboxCache = new OutboxCache(this);
  /** When the user began the search in the window, if one is open. */
  searchBeganAt: string | null = null;
  /** The inbox tabs. */
  readonly cats = new CategoryStore(this);
  readonly risk = new RiskStore(this);
  readonly labels = new LabelStore(this);
  /** The blocked senders and domains. */
  readonly blocks = new BlockStore(this);
  /** The address book, and everybody the user has exchanged mail with. */
  readonly book = new ContactStore(this);

  protected override onRollback(): void {
    this.outboxCache.invalidate();
  }
}
