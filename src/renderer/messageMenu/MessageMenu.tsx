import { useMemo, useState } from "react";
import { useT } from "../i18n/useT";
import type { ViewState } from "../store/state";
import { useStore } from "../store/store";
import { Menu } from "../ui/Menu";
import { Actions, closeMenuAndFocusList, FolderChooser, Tabs } from "./MessageMenuItems";
import { Labels } from "./MessageMenuLabels";
import { menuChoices } from "./menuChoices";

/** The context menu of one or more messages. */
export function MessageMenu() {
  const menu = useStore((state) => state.menu);
  return menu && <OpenMenu key={`${menu.ids.join()} ${menu.x} ${menu.y}`} {...menu} />;
}

function OpenMenu({ ids, x, y, opener }: NonNullable<ViewState["menu"]>) {
  const t = useT();
  const [choosingFolder, setChoosingFolder] = useState(false);
  const targets = menuChoices(ids, useStore());
  const place = useMemo(() => ({ x, y }), [x, y]);
  return (
    <Menu
      anchor={place}
      opener={opener}
      gap={0}
      label={t("menu.title")}
      // Each view of the menu starts at its first item.
      step={choosingFolder}
      onClose={(byKey) => (byKey ? closeMenuAndFocusList() : useStore.getState().closeMenu())}
      className="max-h-[80vh]! w-60"
    >
      {choosingFolder ? (
        <FolderChooser ids={ids} targets={targets} onBack={() => setChoosingFolder(false)} />
      ) : (
        <>
          <Actions ids={ids} targets={targets} onMoveTo={() => setChoosingFolder(true)} />
          <Tabs ids={ids} targets={targets} />
          <Labels ids={ids} targets={targets} />
        </>
      )}
    </Menu>
  );
}
