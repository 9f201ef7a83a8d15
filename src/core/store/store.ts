import { BlockStore } from "../blocking/blockStore";
import { CategoryStore } from "../categories/categoryStore";
import { ContactStore } from "../contacts/contactStore";
import { LabelStore } from "../labels/labelStore";
import { RiskStore } from "../risk/riskStore";
import { Statements } from "../statements";
import { Checkpoints } from "./checkpoints";
import { type Connection, keyPragmas, migrate, openConnection, type StoreOptions } from "./connection";
import { OutboxIndex } from "./outboxIndex";

/** The open database and what shares its one connection. The files beside this one hold the queries. */
export class Store {
  readonly db: Connection;
  readonly statements: Statements;
  readonly outboxIndex: OutboxIndex;

  private readonly checkpoints: Checkpoints;
  private categoryStore?: CategoryStore;
  private riskStore?: RiskStore;
  private labelStore?: LabelStore;
  private blockStore?: BlockStore;
  private contactStore?: ContactStore;

  constructor(path: string, options: StoreOptions = {}) {
    this.db = openConnection(path, options);
    this.checkpoints = new Checkpoints(path, options.key ? keyPragmas(options.key.toLowerCase()) : []);
    this.statements = new Statements(this.db);
    this.outboxIndex = new OutboxIndex(this.db);
  }

  stmt(sql: string) {
    return this.statements.get(sql);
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

  migrate(): void {
    migrate(this.db);
  }

  close(): void {
    this.checkpoints.stop();
    this.db.close();
  }

  get cats(): CategoryStore {
    this.categoryStore ??= new CategoryStore(this.db);
    return this.categoryStore;
  }

  get risk(): RiskStore {
    this.riskStore ??= new RiskStore(this.db);
    return this.riskStore;
  }

  get labels(): LabelStore {
    this.labelStore ??= new LabelStore(this.db);
    return this.labelStore;
  }

  get blocks(): BlockStore {
    this.blockStore ??= new BlockStore(this.db);
    return this.blockStore;
  }

  get book(): ContactStore {
    this.contactStore ??= new ContactStore(this.db);
    return this.contactStore;
  }
}
