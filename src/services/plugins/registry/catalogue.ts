import type { CatalogueDocument, CatalogueEntry, CatalogueState } from "../../../common/records/plugins";
import { nowIso } from "../../../core/ids";
import type { MailDb } from "../../../core/mailDb";
import { isNotOlder, type RegistryDocuments } from "./documents";

const CATALOGUE_KEY = "plugins.catalog";
const FETCHED_AT = "plugins.catalog.fetchedAt";

/** The plug-ins that the registry offers. The last good copy is used while it can't be reached. */
export class Catalogue {
  private current: CatalogueDocument | null = null;
  private fetchedAt: string | null = null;
  private error: string | null = null;

  constructor(
    private readonly store: MailDb,
    private readonly documents: RegistryDocuments,
    private readonly appVersion: string,
  ) {}

  load(): void {
    this.current = this.store.getKv<CatalogueDocument | null>(CATALOGUE_KEY, null);
    this.fetchedAt = this.store.getKv<string | null>(FETCHED_AT, null);
  }

  /** Never rejects: the state reports what went wrong. */
  async refresh(): Promise<CatalogueState> {
    try {
      const next = await this.documents.fetchCatalogue();
      if (!isNotOlder(next, this.current)) throw new Error("stale");
      this.current = next;
      this.fetchedAt = nowIso();
      this.error = null;
      this.store.setKv(CATALOGUE_KEY, next);
      this.store.setKv(FETCHED_AT, this.fetchedAt);
    } catch (error) {
      this.error = (error as Error).message || "offline";
    }
    return this.state();
  }

  state(): CatalogueState {
    const { current: doc, fetchedAt, error, appVersion, documents } = this;
    return { doc, fetchedAt, error, registryUrl: documents.registryUrl, appVersion };
  }

  get entries(): readonly CatalogueEntry[] {
    return this.current?.plugins ?? [];
  }

  get isMissing(): boolean {
    return this.current === null;
  }

  find = (id: string): CatalogueEntry | undefined => this.entries.find((entry) => entry.id === id);
}
