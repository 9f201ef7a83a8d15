import { useCallback, useEffect, useState } from "react";
import type { EditingAction, EditingMenuInfo } from "../../common/records/shell";
import { useT } from "../i18n/useT";
import type { Anchor } from "../ui/floating";
import { Menu, MenuItem, MenuSeparator } from "../ui/Menu";

interface OpenMenu {
  info: EditingMenuInfo;
  anchor: Anchor;
  field: Element | null;
}

/** The space that the menu needs from the right and bottom edges of the window. */
const ROOM = { x: 230, y: 260 };

function placeMenu(info: EditingMenuInfo): OpenMenu {
  const x = Math.min(info.x, window.innerWidth - ROOM.x);
  const y = Math.min(info.y, window.innerHeight - ROOM.y);
  return { info, anchor: { x, y }, field: document.activeElement };
}

/** The context menu of editable fields. The core knows which commands apply at the cursor, and runs them. */
export function EditingMenu() {
  const t = useT();
  const [menu, setMenu] = useState<OpenMenu | null>(null);

  useEffect(
    () =>
      mail.on("editing:menu", (info) =>
        setMenu((previousMenu) => ({ ...placeMenu(info), ...keptField(previousMenu) })),
      ),
    [],
  );
  const field = menu?.field;
  const close = useCallback(() => {
    setMenu(null);
    if (field instanceof HTMLElement) field.focus({ preventScroll: true });
  }, [field]);
  useEffect(() => {
    if (!field) return;
    // The user hasn't left the field, so it must not save or complete its text yet. It gets the focus back on close.
    const suppressFocusOut = (event: FocusEvent) => {
      if (event.target === field && isInMenu(event.relatedTarget)) event.stopPropagation();
    };
    window.addEventListener("focusout", suppressFocusOut, true);
    for (const eventName of ["blur", "resize"]) window.addEventListener(eventName, close);
    return () => {
      window.removeEventListener("focusout", suppressFocusOut, true);
      for (const eventName of ["blur", "resize"]) window.removeEventListener(eventName, close);
    };
  }, [field, close]);

  if (!menu) return null;
  const { info } = menu;
  const closeThen = (request: () => Promise<void>) => () => {
    close();
    request().catch(() => {});
  };
  const run = (action: EditingAction) => closeThen(() => mail.editing.run(action));
  const { misspelledWord: word, suggestions } = info;

  return (
    <Menu
      key={`${info.x} ${info.y}`}
      anchor={menu.anchor}
      gap={0}
      onClose={close}
      layer="z-60"
      className="w-56"
    >
      {word && (
        <>
          {suggestions.length === 0 && (
            <p className="px-2.5 py-1.5 text-sm text-muted">{t("editor.spell.none")}</p>
          )}
          {suggestions.map((suggestion) => (
            <MenuItem
              key={suggestion}
              onSelect={closeThen(() => mail.editing.replaceMisspelling(suggestion))}
            >
              <strong>{suggestion}</strong>
            </MenuItem>
          ))}
          <MenuItem onSelect={closeThen(() => mail.editing.addToDictionary(word))}>
            {t("editor.spell.add")}
          </MenuItem>
          <MenuSeparator />
        </>
      )}
      <MenuItem disabled={!info.canCut} onSelect={run("cut")}>
        {t("editor.cut")}
      </MenuItem>
      <MenuItem disabled={!info.canCopy} onSelect={run("copy")}>
        {t("editor.copy")}
      </MenuItem>
      <MenuItem disabled={!info.canPaste} onSelect={run("paste")}>
        {t("editor.paste")}
      </MenuItem>
      <MenuItem disabled={!info.canPaste} onSelect={run("pasteAndMatchStyle")}>
        {t("editor.pastePlain")}
      </MenuItem>
      <MenuItem disabled={!info.canSelectAll} onSelect={run("selectAll")}>
        {t("editor.selectAll")}
      </MenuItem>
    </Menu>
  );
}

const isInMenu = (target: EventTarget | null) =>
  target instanceof Element && target.closest("[role=menu]") !== null;

/** A second right click can come while an item of the open menu still has the focus. */
function keptField(previousMenu: OpenMenu | null): Pick<OpenMenu, "field"> | null {
  return previousMenu && isInMenu(document.activeElement) ? { field: previousMenu.field } : null;
}
