import { json, parse, str } from "../store/rows";
import type { MailStore } from "./mailStore";

/** The new path, or null to keep the old one. */
type PathMapping = (path: string) => string | null;

export interface RewrittenPathCounts {
  attachments: number;
  drafts: number;
  plugins: number;
}

/**
 * Updates stored paths to their files' new locations. The LIKE patterns avoid reading paths that can't match.
 */
export function rewriteStoredPaths(
  store: MailStore,
  mapping: PathMapping,
  options: { like?: string[] } = {},
): RewrittenPathCounts {
  const newPathOf = (path: unknown): string | null => {
    if (typeof path !== "string") return null;
    const target = mapping(path);
    return target === path ? null : target;
  };
  const rewriteColumn = (table: "attachments" | "plugins", column: "local_path" | "path"): number => {
    const matching = options.like?.length
      ? `EXISTS (SELECT 1 FROM json_each(?) pattern WHERE t.${column} LIKE pattern.value)`
      : `t.${column} IS NOT NULL`;
    const rows = store
      .stmt(`SELECT t.id, t.${column} AS stored FROM ${table} t WHERE ${matching}`)
      .all(...(options.like?.length ? [json(options.like)] : []));
    let count = 0;
    for (const row of rows) {
      const target = newPathOf(row.stored);
      if (target === null) continue;
      store.stmt(`UPDATE ${table} SET ${column} = ? WHERE id = ?`).run(target, row.id);
      count++;
    }
    return count;
  };
  return store.transaction(() => ({
    attachments: rewriteColumn("attachments", "local_path"),
    drafts: rewriteDrafts(store, newPathOf),
    plugins: rewriteColumn("plugins", "path"),
  }));
}

function rewriteDrafts(store: MailStore, newPathOf: (path: unknown) => string | null): number {
  let count = 0;
  for (const row of store.stmt("SELECT id, data_json FROM drafts").all()) {
    const draft = parse<{ attachments?: unknown } | null>(row.data_json, null);
    if (!Array.isArray(draft?.attachments)) continue;
    let changed = false;
    for (const attachment of draft.attachments as ({ path?: unknown } | null)[]) {
      const target = newPathOf(attachment?.path);
      if (!attachment || target === null) continue;
      attachment.path = target;
      changed = true;
    }
    if (!changed) continue;
    store.stmt("UPDATE drafts SET data_json = ? WHERE id = ?").run(json(draft), str(row.id));
    count++;
  }
  return count;
}
