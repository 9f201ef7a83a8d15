import { expect, test } from "vitest";
import type { FolderRole } from "../common/records/accounts";
import type { MessageSummary } from "../common/records/messages";
import { visibleThread } from "./visibleThread";

const copy = (folderId: FolderRole, messageId: string | null, draft = false) =>
  ({ id: `${messageId} in ${folderId}`, folderId, messageId, flags: { draft } }) as MessageSummary;

test("each message of a conversation shows once, from the folder that fits the opened one", () => {
  const thread = [
    copy("archive", "a"),
    copy("inbox", "a"),
    copy("trash", "a"),
    copy("trash", "b"),
    copy("inbox", "c", true),
    copy("drafts", "d", true),
    copy("inbox", null),
  ];
  const shown = (openedId: string) =>
    visibleThread(thread, (id) => id as FolderRole, openedId).map((message) => message.id);
  expect(shown("a in inbox")).toEqual(["a in inbox", "d in drafts", "null in inbox"]);
  expect(shown("a in archive")).toEqual(["a in archive", "d in drafts", "null in inbox"]);
  expect(shown("b in trash")).toEqual(["a in inbox", "b in trash", "d in drafts", "null in inbox"]);
});
