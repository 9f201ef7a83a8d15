import { z } from "zod";
import type { Folder } from "../../../common/records/accounts";
import type { MessageSummary } from "../../../common/records/messages";
import type { MailDb } from "../../../core/mailDb";
import { idsOf } from "../../../engine/mail/affectedMail";
import type { PluginDependencies } from "../options";
import { type HostMethods, invalid, method, notAvailable, parseOrThrow } from "./method";
import { anything, parameters, text } from "./parameters";

const messageIds = z
  .array(z.string(), "messageIds must be a non-empty array of ids (max 500)")
  .min(1, "messageIds must be a non-empty array of ids (max 500)")
  .max(500, "messageIds must be a non-empty array of ids (max 500)");
const flag = z.boolean().optional().catch(undefined);

/** Changes to mail, done and undone like the user's own. */
export function labelsMethods(
  store: MailDb,
  { messages }: Pick<PluginDependencies, "messages">,
): HostMethods {
  const isDrafts = (folder: Folder | null) => folder?.role === "drafts";
  /** A letter is not mail to sort: a scheduled one that is moved would never be sent. */
  const isLetter = ({ flags, folderId }: MessageSummary) =>
    flags.draft || isDrafts(store.getFolder(folderId));

  function requireMessages(ids: readonly string[]): MessageSummary[] {
    const found = store.getMessages(ids);
    if (found.length === 0) throw invalid("no such messages");
    const mail = found.filter((message) => !isLetter(message));
    if (mail.length === 0) throw invalid("drafts and letters to be sent can't be changed");
    return mail;
  }

  async function moveToFolder(ids: string[], folder: Folder): Promise<void> {
    if (isDrafts(folder)) throw invalid("mail can't be moved to Drafts");
    await messages.move(ids, folder.id);
  }

  async function moveByRole(found: readonly MessageSummary[], role: string): Promise<void> {
    if (role === "archive" || role === "trash" || role === "spam") {
      await messages[role](idsOf(found));
    } else if (role === "inbox") {
      for (const { id, accountId } of found) {
        const inbox = store.findFolderByRole(accountId, "inbox");
        if (inbox) await messages.move([id], inbox.id);
      }
    } else throw invalid("target.role must be archive | trash | spam | inbox");
  }

  return {
    "labels.flag": method(
      "labels.modify",
      "anytime",
      parameters("labels.flag", {
        messageIds,
        flags: parameters("labels.flag.flags", { seen: flag, flagged: flag }),
      }),
      async ({ messageIds, flags: { seen, flagged } }) => {
        const found = requireMessages(messageIds);
        const patch = { ...(seen !== undefined && { seen }), ...(flagged !== undefined && { flagged }) };
        if (Object.keys(patch).length === 0) throw invalid("flags must contain seen and/or flagged");
        await messages.setFlags(idsOf(found), patch, { undoable: false });
      },
    ),

    "labels.move": method(
      "labels.modify",
      "anytime",
      parameters("labels.move", {
        messageIds,
        target: parameters("target", { role: z.string().optional().catch(undefined), folderId: anything }),
      }),
      async ({ messageIds, target }) => {
        const found = requireMessages(messageIds);
        if (target.role !== undefined) return moveByRole(found, target.role);
        const folder = store.getFolder(parseOrThrow(text("target.folderId", 128), target.folderId));
        if (!folder) throw invalid("folder not found");
        if (found.some(({ accountId }) => accountId !== folder.accountId)) {
          throw invalid("messages and folder belong to different accounts");
        }
        await moveToFolder(idsOf(found), folder);
      },
    ),

    // Here a label is a folder, named by its name or path. The user's own labels stay unchanged.
    "labels.apply": method(
      "labels.modify",
      "anytime",
      parameters("labels.apply", { messageIds, label: text("label", 200) }),
      async ({ messageIds, label }) => {
        const wanted = label.trim().toLowerCase();
        for (const { id, accountId } of requireMessages(messageIds)) {
          const folder = store
            .listFolders(accountId)
            .find(({ name, path }) => [name, path].some((given) => given.toLowerCase() === wanted));
          if (!folder) throw notAvailable(`folder "${label}" does not exist in that account`);
          await moveToFolder([id], folder);
        }
      },
    ),
  };
}
