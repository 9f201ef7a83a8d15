import { ChevronDown, ChevronRight } from "lucide-react";
import { useState } from "react";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { sameView } from "../store/views";
import { classes } from "../ui/classes";
import { folderIcon } from "./folderIcons";
import { type FolderNode, isUnifiedRole } from "./folderTree";
import { useMailDrop } from "./mailDrop";
import { NAV_ROW_CLASSES, navRowClasses, UnreadCount } from "./NavRow";

export function FolderRow({
  node: { folder, children },
  depth,
  accountId,
}: {
  node: FolderNode;
  depth: number;
  accountId: string;
}) {
  const t = useT();
  const [open, setOpen] = useState(depth === 0);
  const view = { kind: "folder", accountId, folderId: folder.id } as const;
  const active = useStore((state) => state.route === "mail" && sameView(state.view, view));
  const setView = useStore((state) => state.setView);
  const moveTo = useStore((state) => state.moveTo);
  const { isDragOver, handlers } = useMailDrop((ids) => void moveTo(folder.id, ids));
  const Icon = folderIcon(folder.role);
  const Chevron = open ? ChevronDown : ChevronRight;
  const name = isUnifiedRole(folder.role) ? t(`folder.${folder.role}`) : folder.name;

  return (
    <>
      <div
        className={classes(NAV_ROW_CLASSES, "gap-0 pr-2.5", navRowClasses(active, isDragOver))}
        style={{ paddingLeft: 10 + 14 * depth }}
        {...handlers}
      >
        {children.length > 0 ? (
          <button
            type="button"
            aria-expanded={open}
            aria-label={name}
            onClick={() => setOpen(!open)}
            className="-ml-1.5 grid size-5 shrink-0 place-items-center rounded-sm text-muted hover:bg-hover hover:text-ink"
          >
            <Chevron aria-hidden className="size-3.5" />
          </button>
        ) : (
          <span className="-ml-1.5 w-5 shrink-0" />
        )}
        <button
          type="button"
          aria-current={active ? "page" : undefined}
          data-tip={folder.name}
          onClick={() => setView(view)}
          className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-md text-left"
        >
          <Icon aria-hidden className={classes("size-4 shrink-0", active ? "text-accent" : "text-muted")} />
          <span className={classes("min-w-0 flex-1 truncate", folder.unreadCount > 0 && "font-semibold")}>
            {name}
          </span>
          <UnreadCount n={folder.unreadCount} />
        </button>
      </div>
      {open &&
        children.map((child) => (
          <FolderRow key={child.folder.id} node={child} depth={depth + 1} accountId={accountId} />
        ))}
    </>
  );
}
