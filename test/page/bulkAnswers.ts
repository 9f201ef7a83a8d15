import type { BulkProgress, BulkScope } from "../../src/common/records/bulk";
import type { MessageSummary } from "../../src/common/records/messages";
import type { Answers, FakeCore } from "./fakeCore";
import type { HeldMail } from "./heldMail";

/** Jobs on everything that a list shows, loaded or not. */
export function bulkAnswers(core: FakeCore, mail: HeldMail) {
  const counted = new Map<string, BulkScope>();

  function scopeRows(scope: BulkScope): MessageSummary[] {
    if (scope.kind === "search") return mail.search(scope.query);
    if (scope.kind === "label") return mail.matching({ labelId: scope.labelId });
    const categories = scope.categories ? { categories: scope.categories } : {};
    return mail.matching(
      scope.kind === "role"
        ? { role: scope.role, ...categories }
        : { folderId: scope.folderId, ...categories },
    );
  }

  return {
    bulk: {
      count: (scope: BulkScope) => {
        const token = `scope${core.nextId()}`;
        counted.set(token, scope);
        const total = scopeRows(scope).length;
        return { token, total, local: total, serverOnly: 0 };
      },
      run: (token: string, op: BulkProgress["op"]) => {
        const scope = counted.get(token);
        if (!scope) throw new Error("bulk: the selection is out of date — select again");
        const rows = scopeRows(scope);
        const ids = rows.map((row) => row.id);
        const jobId = `job${core.nextId()}`;
        const report = { jobId, op, total: rows.length, done: rows.length, failed: 0 };
        setTimeout(() => {
          if (op.kind === "archive" || op.kind === "trash") mail.toRole(ids, op.kind);
          if (op.kind === "read") mail.change(ids, (row) => void (row.flags.seen = true));
          if (op.kind === "deleteForever") mail.change(ids, (row) => void (row.flags.deleted = true), false);
          core.emit("bulk:progress", { ...report, phase: "done" });
        }, 50);
        return { jobId, total: rows.length };
      },
    },
  } satisfies Answers;
}
