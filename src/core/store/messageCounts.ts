import type { MessageSummary } from "../../common/records/messages";
import type { Connection } from "./connection";
import type { Prepare } from "./statements";

/*
 * Counts the messages in each folder, and the unread ones. Recounting a large folder would be the slowest
 * part of storing a new message, so SQLite triggers update the numbers with each change. Only new mail is
 * added by `addToMessageCounts`: a trigger for it would make storing mail a third slower. Mail marked deleted isn't
 * counted.
 */

const updateSql = (sign: "+" | "-", row: "OLD" | "NEW") => `
  UPDATE message_counts SET total = total ${sign} 1, unread = unread ${sign} (${row}.seen = 0)
  WHERE folder_id = ${row}.folder_id AND ${row}.deleted = 0;`;

const CREATE = `
  CREATE TABLE message_counts (
    folder_id TEXT PRIMARY KEY REFERENCES folders(id) ON DELETE CASCADE,
    total INTEGER NOT NULL DEFAULT 0,
    unread INTEGER NOT NULL DEFAULT 0
  );
  INSERT INTO message_counts
    SELECT f.id, COUNT(m.id), COALESCE(SUM(m.seen = 0), 0)
    FROM folders f LEFT JOIN messages m ON m.folder_id = f.id AND m.deleted = 0 GROUP BY f.id;
  CREATE TRIGGER count_folder AFTER INSERT ON folders BEGIN
    INSERT INTO message_counts (folder_id) VALUES (NEW.id);
  END;
  CREATE TRIGGER count_gone_message AFTER DELETE ON messages BEGIN ${updateSql("-", "OLD")} END;
  CREATE TRIGGER count_changed_message AFTER UPDATE OF folder_id, seen, deleted ON messages
  WHEN OLD.folder_id <> NEW.folder_id OR OLD.seen <> NEW.seen OR OLD.deleted <> NEW.deleted BEGIN
    ${updateSql("-", "OLD")} ${updateSql("+", "NEW")}
  END;
`;

/** Sets up the counts from the existing mail, unless they already exist. */
export function ensureMessageCounts(connection: Connection): void {
  const made = connection.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'message_counts'").get();
  if (!made) connection.transaction(() => connection.exec(CREATE))();
  // Earlier versions had this trigger.
  connection.exec("DROP TRIGGER IF EXISTS count_new_message");
}

type CountedMessage = Pick<MessageSummary, "folderId" | "flags">;

/** Call in the transaction that inserts the messages. */
export function addToMessageCounts(stmt: Prepare, messages: readonly CountedMessage[]): void {
  const shown = messages.filter(({ flags }) => !flags.deleted);
  for (const [folderId, mail] of Map.groupBy(shown, (message) => message.folderId)) {
    const unread = mail.filter(({ flags }) => !flags.seen).length;
    stmt("UPDATE message_counts SET total = total + ?, unread = unread + ? WHERE folder_id = ?").run(
      mail.length,
      unread,
      folderId,
    );
  }
}
