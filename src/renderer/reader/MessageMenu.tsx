import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { moveFocus } from "../ui/moveFocus";
import { Actions, backToList, FolderChooser, Tabs } from "./MessageMenuItems";
import { Labels } from "./MessageMenuLabels";
import { menuTargets } from "./menuTargets";

const EDGE = 4;

/** The context menu of one or more messages. */
export function MessageMenu() {
  const menu = useStore((state) => state.menu);
  return menu && <OpenMenu key={`${menu.ids.join()} ${menu.x} ${menu.y}`} {...menu} />;
}

function OpenMenu({ ids, x, y }: { ids: string[]; x: number; y: number }) {
  const t = useT();
  const panel = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState({ left: x, top: y });
  const [choosingFolder, setChoosingFolder] = useState(false);
  const targets = menuTargets(ids, useStore());

  useLayoutEffect(() => {
    const { offsetWidth, offsetHeight } = panel.current!;
    setPlace({
      left: Math.max(EDGE, Math.min(x, window.innerWidth - offsetWidth - EDGE)),
      top: Math.max(EDGE, Math.min(y, window.innerHeight - offsetHeight - EDGE)),
    });
  }, [x, y]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each view of the menu starts at its first item
  useEffect(() => {
    panel.current?.querySelector<HTMLElement>("[role^=menuitem]")?.focus({ preventScroll: true });
  }, [choosingFolder]);

  useEffect(() => {
    const press = (event: MouseEvent) => {
      if (!panel.current?.contains(event.target as Node)) useStore.getState().closeMenu();
    };
    window.addEventListener("mousedown", press, true);
    return () => window.removeEventListener("mousedown", press, true);
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === "Escape" || (event.key === "Tab" && !(event.target instanceof HTMLInputElement))) {
      event.preventDefault();
      event.stopPropagation();
      backToList();
    } else if (!(event.target instanceof HTMLInputElement)) {
      if (!moveFocus(panel.current!, "[role^=menuitem]", event.key)) return;
      event.preventDefault();
      event.stopPropagation();
    }
  };
  return (
    <div
      ref={panel}
      role="menu"
      tabIndex={-1}
      aria-label={t("menu.title")}
      onKeyDown={onKeyDown}
      onContextMenu={(event) => event.preventDefault()}
      style={place}
      className="animate-appear fixed z-50 max-h-[80vh] w-60 overflow-y-auto rounded-lg border bg-raised p-1 shadow-float focus-visible:outline-none"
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
    </div>
  );
}
