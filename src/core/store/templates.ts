import type { Template } from "../../common/records/templates";
import { nextPosition, reorder } from "./positions";
import { bool, flag, nullableStr, num, type Row, str } from "./rows";
import type { Store } from "./store";

function rowToTemplate(row: Row): Template {
  return {
    id: str(row.id),
    accountId: nullableStr(row.account_id),
    name: str(row.name),
    subject: str(row.subject),
    html: str(row.html),
    text: str(row.text),
    quick: bool(row.quick),
    position: num(row.position),
    updatedAt: str(row.updated_at),
  };
}

/** For an account also the templates of every account. */
export function listTemplates(store: Store, accountId?: string): Template[] {
  const templates = store
    .stmt("SELECT * FROM templates ORDER BY position, updated_at")
    .all()
    .map(rowToTemplate);
  return accountId === undefined
    ? templates
    : templates.filter((template) => template.accountId === null || template.accountId === accountId);
}

export function getTemplate(store: Store, id: string): Template | null {
  const row = store.stmt("SELECT * FROM templates WHERE id = ?").get(id);
  return row ? rowToTemplate(row) : null;
}

export function saveTemplate(store: Store, template: Template): void {
  store
    .stmt(
      `INSERT INTO templates (id, account_id, name, subject, html, text, quick, position, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET
         account_id = excluded.account_id, name = excluded.name, subject = excluded.subject,
         html = excluded.html, text = excluded.text, quick = excluded.quick,
         position = excluded.position, updated_at = excluded.updated_at`,
    )
    .run(
      template.id,
      template.accountId,
      template.name,
      template.subject,
      template.html,
      template.text,
      flag(template.quick),
      template.position,
      template.updatedAt,
    );
}

export function deleteTemplate(store: Store, id: string): void {
  store.stmt("DELETE FROM templates WHERE id = ?").run(id);
}

export function reorderTemplates(store: Store, ids: string[]): void {
  reorder(store.db, store.stmt, "templates", ids);
}

export function nextTemplatePosition(store: Store): number {
  return nextPosition(store.stmt, "templates");
}
