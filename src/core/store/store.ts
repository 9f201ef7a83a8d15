import { BlockStore } from "../blocking/blockStore";
import { CategoryStore } from "../categories/categoryStore";
import { ContactStore } from "../contacts/contactStore";
import { LabelStore } from "../labels/labelStore";
import { RiskStore } from "../risk/riskStore";
import { Checkpoints } from "./checkpoints";
import { type Connection, openConnection, type StoreOptions } from "./connection";
import { keyPragmas } from "./encryption";
import { OutboxIndex } from "./outboxIndex";
import { type Prepare, preparing } from "./statements";

/** The open database and what shares its one connection. The files beside this one hold the queries. */
export class Store {
  readonly db: Connection;
  readonly stmt: Prepare;
  readonly outboxIndex: OutboxIndex;
  readonly cats: CategoryStore;
  readonly risk: RiskStore;
  readonly labels: LabelStore;
  readonly blocks: BlockStore;
  readonly book: ContactStore;
  private readonly checkpoints: Checkpoints;

  constructor(path: string, options: StoreOptions = {}) {
    this.db = openConnection(path, options);
    this.stmt = preparing(this.db);
    this.outboxIndex = new OutboxIndex(this.db);
    this.cats = new CategoryStore(this.db);
    this.risk = new RiskStore(this.db);
    this.labels = new LabelStore(this.db);
    this.blocks = new BlockStore(this.db);
    this.book = new ContactStore(this.db);
    this.checkpoints = new Checkpoints(path, options.key ? keyPragmas(options.key.toLowerCase()) : []);
  }

  /** All or nothing; inside another transaction only this part is undone when it fails. */
  transaction<T>(work: () => T): T {
    try {
      const result = this.db.transaction(work)();
      if (!this.db.inTransaction) this.checkpoints.written();
      return result;
    } catch (error) {
      this.outboxIndex.forget();
      throw error;
    }
  }

  close(): void {
    this.checkpoints.stop();
    this.db.close();
  }
}
