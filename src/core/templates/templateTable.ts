import type { Template } from "../../common/records/templates";
import type { OrderedTable } from "../store/orderedRows";
import { bool, boolToInt, nullableStr, num, str } from "../store/rows";

export const TEMPLATE_TABLE: OrderedTable<Template> = {
  name: "templates",
  tieBreaker: "updated_at",
  toRecord: (row) => ({
    id: str(row.id),
    accountId: nullableStr(row.account_id),
    name: str(row.name),
    subject: str(row.subject),
    html: str(row.html),
    text: str(row.text),
    quick: bool(row.quick),
    position: num(row.position),
    updatedAt: str(row.updated_at),
  }),
  toRow: (template) => ({
    id: template.id,
    account_id: template.accountId,
    name: template.name,
    subject: template.subject,
    html: template.html,
    text: template.text,
    quick: boolToInt(template.quick),
    position: template.position,
    updated_at: template.updatedAt,
  }),
};
