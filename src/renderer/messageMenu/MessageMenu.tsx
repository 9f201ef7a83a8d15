import { useMemo, useState } from "react";
import { useT } from "../i18n/useT";
import type { ViewState } from "../store/state";
import { useStore } from "../store/store";
import { Menu } from "../ui/Menu";
import { closeMenuAndFocusList, FolderChooser, MessageActionItems, MoveToTabItems } from "./MessageMenuItems";
import { LabelItems } from "./MessageMenuLabels";
import { menuChoicesFor } from "./menuChoices";

/** The context menu of one or more messages. */
export function MessageMenu() {
  const menu = useStore((state) => state.menu);
  return menu && <OpenMenu key={`${menu.ids.join()} ${menu.x} ${menu.y}`} {...menu} />;
}

function OpenMenu({ ids, message, x, y, opener }: NonNullable<ViewState["menu"]>) {
  const t = useT();
  const [choosingFolder, setChoosingFolder] = useState(false);
  // They stay as they were when the menu opened: another device may move the mail meanwhile.
  const [choices] = useState(() => menuChoicesFor(ids, useStore.getState(), message));
  const place = useMemo(() => ({ x, y }), [x, y]);
  return (
    <Menu
      anchor={place}
      opener={opener}
      gap={0}
      label={t("menu.title")}
      // Each view of the menu starts at its first item.
      refocusKey={choosingFolder}
      onClose={(byKey) => (byKey ? closeMenuAndFocusList() : useStore.getState().closeMenu())}
      className="max-h-[80vh]! w-60"
    >
      {choosingFolder ? (
        <FolderChooser ids={ids} choices={choices} onBack={() => setChoosingFolder(false)} />
      ) : (
        <>
          <MessageActionItems ids={ids} choices={choices} onMoveTo={() => setChoosingFolder(true)} />
          <MoveToTabItems ids={ids} choices={choices} />
          <LabelItems ids={ids} choices={choices} />
        </>
      )}
    </Menu>
  );
}
