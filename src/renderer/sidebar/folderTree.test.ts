import { expect, test } from "vitest";
import type { Folder } from "../../common/records/accounts";
import { type FolderNode, folderTree } from "./folderTree";

const folder = (id: string, role: string, parentId: string | null, position = 0) =>
  ({ id, name: id, role, parentId, position }) as Folder;
const shape = (nodes: FolderNode[]): unknown =>
  nodes.map((node) => (node.children.length ? [node.folder.id, shape(node.children)] : node.folder.id));

test("a single account's standard folders are left to the unified rows", () => {
  const folders = [
    folder("b", "custom", null, 2),
    folder("a", "custom", null, 2),
    folder("lost", "custom", "gone", 9),
    folder("inbox", "inbox", null),
    folder("sub", "custom", "inbox"),
    folder("sent", "sent", null, 1),
  ];
  expect(shape(folderTree(folders, true))).toEqual([["inbox", ["sub"]], "a", "b", "lost"]);
  expect(shape(folderTree(folders, false))).toEqual([["inbox", ["sub"]], "sent", "a", "b", "lost"]);
});
