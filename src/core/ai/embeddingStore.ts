import { nowIso } from "../ids";
import { listIdsNewestFirst } from "../mail/listings";
import { readPages } from "../store/readPages";
import { json, num, str } from "../store/rows";
import type { Store } from "../store/store";
import { nextTurn } from "../turns";
import { cosine, createSignScorer, packVector, signsOf, unpackVector } from "./vectors";

/** The folders whose mail can be found by its meaning. */
const INDEXABLE_FOLDERS = `(SELECT id FROM folders
  WHERE account_id = ? AND role NOT IN ('spam', 'trash', 'drafts'))`;

const READ_BATCH = 1000;
/** Whatever the model, the best matches are always among this many candidates with the closest signs. */
const CANDIDATES_MAX = 500;

export interface Embedding {
  messageId: string;
  accountId: string;
  model: string;
  vector: readonly number[];
}

export interface VectorMatch {
  messageId: string;
  score: number;
}

/**
 * Stores a vector for each message, to find mail by meaning. Reading them all is too slow, so the signs of
 * their numbers are stored separately, at a thirtieth of the size, and a search scans those first.
 */
export class EmbeddingStore {
  private hasAllSigns = false;

  constructor(private readonly store: Store) {}

  /** Skips messages that are gone by now. Returns how many were stored. */
  add(embeddings: readonly Embedding[]): number {
    const insert = this.store.stmt(
      `INSERT INTO embeddings (message_id, account_id, model, dims, vector, created_at)
       SELECT id, ?, ?, ?, ?, ? FROM messages WHERE id = ?
       ON CONFLICT (message_id) DO UPDATE SET model = excluded.model, dims = excluded.dims,
         vector = excluded.vector, created_at = excluded.created_at`,
    );
    let added = 0;
    this.store.transaction(() => {
      for (const { messageId, accountId, model, vector } of embeddings) {
        const packed = packVector(vector);
        const row = [accountId, model, vector.length, packed, nowIso(), messageId];
        if (insert.run(...row).changes === 0) continue;
        this.addSigns(messageId, accountId, model, vector);
        added++;
      }
    });
    return added;
  }

  private addSigns(messageId: string, accountId: string, model: string, vector: ArrayLike<number>): void {
    this.store
      .stmt(
        `INSERT OR REPLACE INTO embedding_signs (message_id, account_id, model, signs) VALUES (?, ?, ?, ?)`,
      )
      .run(messageId, accountId, model, signsOf(vector));
  }

  /** Vectors stored by an earlier version have no signs. */
  private async addMissingSigns(): Promise<void> {
    const unsigned = this.store.stmt(
      `SELECT message_id, account_id, model, vector FROM embeddings e
       WHERE NOT EXISTS (SELECT 1 FROM embedding_signs s WHERE s.message_id = e.message_id) LIMIT 200`,
    );
    while (!this.hasAllSigns) {
      const rows = unsigned.all();
      this.store.transaction(() => {
        for (const row of rows) {
          const vector = unpackVector(row.vector as Uint8Array);
          this.addSigns(str(row.message_id), str(row.account_id), str(row.model), vector);
        }
      });
      this.hasAllSigns = rows.length === 0;
      await this.store.waitForWriteTurn();
    }
  }

  /** The best matches among vectors of the same model, best first; ties go to the one stored first. */
  async findNearest(
    query: readonly number[],
    model: string,
    accountIds: readonly string[],
    count: number,
    minScore: number,
  ): Promise<VectorMatch[]> {
    await this.addMissingSigns();
    const rowids = await this.findCandidates(query, model, accountIds);
    const read = this.store.stmt(
      `SELECT s.message_id, e.vector FROM json_each(?) k CROSS JOIN embedding_signs s ON s.rowid = k.value
       CROSS JOIN embeddings e ON e.message_id = s.message_id ORDER BY s.rowid`,
    );
    const matches: VectorMatch[] = [];
    for (let at = 0; at < rowids.length; at += 100) {
      for (const row of read.all(json(rowids.slice(at, at + 100)))) {
        const score = cosine(query, unpackVector(row.vector as Uint8Array));
        if (score >= minScore) matches.push({ messageId: str(row.message_id), score });
      }
      await nextTurn();
    }
    return matches.sort((a, b) => b.score - a.score).slice(0, count);
  }

  private async findCandidates(
    query: readonly number[],
    model: string,
    accountIds: readonly string[],
  ): Promise<number[]> {
    const scoreOf = createSignScorer(query);
    const page = this.store.stmt(
      `SELECT rowid, signs FROM embedding_signs
       WHERE rowid > ? AND model = ? AND account_id IN (SELECT value FROM json_each(?))
       ORDER BY rowid LIMIT ${READ_BATCH}`,
    );
    const accounts = json(accountIds);
    let best: { rowid: number; score: number }[] = [];
    let least = Number.NEGATIVE_INFINITY;
    const pages = readPages(READ_BATCH, (last) => page.all(last?.rowid ?? 0, model, accounts));
    for await (const rows of pages) {
      for (const row of rows) {
        const score = scoreOf(row.signs as Uint8Array);
        if (score > least) best.push({ rowid: num(row.rowid), score });
      }
      best = best.sort((a, b) => b.score - a.score).slice(0, CANDIDATES_MAX);
      if (best.length === CANDIDATES_MAX) least = best.at(-1)!.score;
    }
    return best.map(({ rowid }) => rowid).sort((a, b) => a - b);
  }

  /** The messages of an account that have no vector, newest first. */
  listWithoutVector(accountId: string): Promise<string[]> {
    const where = [
      "m.deleted = 0",
      `m.folder_id IN ${INDEXABLE_FOLDERS}`,
      "NOT EXISTS (SELECT 1 FROM embeddings e WHERE e.message_id = m.id)",
    ];
    const account = { where: ["m.account_id = ?"], values: [accountId] };
    return listIdsNewestFirst(this.store, account, { where, values: [accountId] });
  }

  countIndexable(accountId: string): number {
    const inFolders = `SELECT COUNT(*) AS n FROM messages WHERE folder_id IN ${INDEXABLE_FOLDERS}`;
    const count = (sql: string) => num(this.store.stmt(sql).get(accountId)?.n);
    // Two indexes are enough for this; a condition on deleted mail would read every message.
    return count(inFolders) - count(`${inFolders} AND deleted = 1`);
  }

  count(accountId: string): number {
    return num(
      this.store.stmt("SELECT COUNT(*) AS n FROM embeddings WHERE account_id = ?").get(accountId)?.n,
    );
  }

  /** The size of an account's vectors, assuming that all have the same length: measuring each would be too slow. */
  estimateBytes(accountId: string): number {
    const one = this.store.stmt("SELECT dims FROM embeddings WHERE account_id = ? LIMIT 1").get(accountId);
    return this.count(accountId) * num(one?.dims) * 4;
  }

  /** Deletes in steps: 50,000 vectors take up 200 MB of the file. */
  async clear(): Promise<void> {
    const remove = this.store.stmt(
      "DELETE FROM embeddings WHERE rowid IN (SELECT rowid FROM embeddings LIMIT 200)",
    );
    while (remove.run().changes > 0) await this.store.waitForWriteTurn();
  }
}
