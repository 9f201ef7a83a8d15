import { BlockStore } from "../blocking/blockStore";
import { CategoryStore } from "../categories/categoryStore";
import { ContactStore } from "../contacts/contactStore";
import { LabelStore } from "../labels/labelStore";
import { RiskStore } from "../risk/riskStore";
import { Store } from "../store/store";
import { OutboxIndex } from "./outboxIndex";

/** What the queries of mail work with: a message gets its tab, its verdict and its people as it is written. */
export class MailStore extends Store {
  readonly outboxIndex = new OutboxIndex(this.db);
  readonly cats = new CategoryStore(this);
  readonly risk = new RiskStore(this);
  readonly labels = new LabelStore(this);
  readonly blocks = new BlockStore(this);
  readonly book = new ContactStore(this);

  protected override rolledBack(): void {
    this.outboxIndex.forget();
  }
}
