import {
  ArrowLeft,
  ArrowRight,
  Ban,
  Check,
  Mail,
  MailOpen,
  OctagonAlert,
  Plus,
  Settings2,
} from "lucide-react";
import {
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { useT } from "../i18n/useT";
import { focusMessageList } from "../list/focusMessageList";
import { bridgeMessage } from "../store/bridgeError";
import { useStore } from "../store/store";
import { tabKey, visibleTabs } from "../store/tabs";
import { folderLabel } from "../store/views";
import { classes } from "../ui/classes";
import { MenuHeading, MenuItem, MenuSeparator } from "../ui/Menu";
import { moveFocus } from "../ui/moveFocus";
import { type MenuTargets, menuTargets } from "./menuTargets";

const EDGE = 4;
const LABEL_NAME_MAX = 60;

/** The context menu of one or more messages. */
export function MessageMenu() {
  const menu = useStore((state) => state.menu);
  return menu && <OpenMenu key={`${menu.ids.join()} ${menu.x} ${menu.y}`} {...menu} />;
}

/** Closes the menu and goes on in the list. */
function done(): void {
  useStore.getState().closeMenu();
  requestAnimationFrame(focusMessageList);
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
      done();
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

interface GroupProps {
  ids: string[];
  targets: MenuTargets;
}

function Group({ label, heading, children }: { label: string; heading?: boolean; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has no place in a menu
    <div role="group" aria-label={label}>
      {heading && <MenuHeading>{label}</MenuHeading>}
      {children}
    </div>
  );
}

function Actions({ ids, targets, onMoveTo }: GroupProps & { onMoveTo: () => void }) {
  const t = useT();
  const { act, openBlock } = useStore.getState();
  const { senders } = targets;
  const run = (action: Parameters<typeof act>[0]) => () => {
    act(action, ids);
    done();
  };
  return (
    <Group label={t("menu.actions")}>
      {targets.folders.length > 0 && (
        <MenuItem icon={ArrowRight} onSelect={onMoveTo}>
          {t("menu.moveTo")}
        </MenuItem>
      )}
      {targets.offerUnread ? (
        <MenuItem icon={Mail} onSelect={run("unread")}>
          {t("list.markUnread")}
        </MenuItem>
      ) : (
        <MenuItem icon={MailOpen} onSelect={run("read")}>
          {t("list.markRead")}
        </MenuItem>
      )}
      <MenuItem icon={OctagonAlert} onSelect={run(targets.inSpam ? "notSpam" : "spam")}>
        {t(targets.inSpam ? "tool.notSpam" : "menu.spam")}
      </MenuItem>
      {senders.length > 0 && (
        <MenuItem icon={Ban} onSelect={() => openBlock(senders)}>
          {senders.length === 1
            ? t("menu.block", { name: senders[0]!.name || senders[0]!.email })
            : t("menu.blockMany", { n: senders.length })}
        </MenuItem>
      )}
    </Group>
  );
}

function FolderChooser({ ids, targets, onBack }: GroupProps & { onBack: () => void }) {
  const t = useT();
  return (
    <Group label={t("menu.moveTo")}>
      <MenuItem icon={ArrowLeft} onSelect={onBack}>
        {t("menu.moveTo")}
      </MenuItem>
      <MenuSeparator />
      {targets.folders.map((folder) => (
        <MenuItem
          key={folder.id}
          onSelect={() => {
            useStore.getState().moveTo(folder.id, ids);
            done();
          }}
        >
          {folderLabel(folder)}
        </MenuItem>
      ))}
    </Group>
  );
}

function Tabs({ ids, targets }: GroupProps) {
  const t = useT();
  const tabs = visibleTabs(useStore((state) => state.settings));
  if (tabs.length < 2) return null;
  return (
    <>
      <MenuSeparator />
      <Group heading label={t("menu.moveToTab")}>
        {tabs.map((tab) => (
          <button
            key={tab}
            type="button"
            role="menuitemradio"
            aria-checked={tab === targets.tab}
            onPointerMove={(event) => event.currentTarget.focus({ preventScroll: true })}
            onClick={() => {
              useStore.getState().moveToTab(tab, ids);
              done();
            }}
            className="flex w-full items-center gap-2.5 rounded-md px-2.5 py-1.5 text-left text-sm focus:bg-hover focus-visible:outline-none"
          >
            <Check
              aria-hidden
              className={classes("size-4 shrink-0 text-accent", tab !== targets.tab && "invisible")}
            />
            {t(tabKey(tab))}
          </button>
        ))}
      </Group>
    </>
  );
}

function Labels({ ids, targets }: GroupProps) {
  const t = useT();
  const labels = useStore((state) => state.labels);
  const [naming, setNaming] = useState(false);
  const { setLabel, closeMenu, openSettings } = useStore.getState();
  return (
    <>
      <MenuSeparator />
      <Group heading label={t("menu.labels")}>
        {labels.length === 0 && <p className="px-2.5 py-1 text-sm text-muted">{t("menu.noLabels")}</p>}
        {labels.map(({ id, name, color }) => {
          const on = targets.hasLabel(id);
          return (
            <MenuItem
              key={id}
              dot={color}
              checked={on}
              onSelect={() => {
                setLabel(id, !on, ids);
                done();
              }}
            >
              {name}
            </MenuItem>
          );
        })}
        {naming ? (
          <NewLabel ids={ids} />
        ) : (
          <MenuItem icon={Plus} onSelect={() => setNaming(true)}>
            {t("menu.newLabel")}
          </MenuItem>
        )}
      </Group>
      <MenuSeparator />
      <MenuItem
        icon={Settings2}
        onSelect={() => {
          closeMenu();
          openSettings("inbox", "labels");
        }}
      >
        {t("menu.manageLabels")}
      </MenuItem>
    </>
  );
}

function NewLabel({ ids }: { ids: string[] }) {
  const t = useT();
  const inputId = useId();
  const field = useRef<HTMLInputElement>(null);
  const [name, setName] = useState("");
  useEffect(() => field.current?.focus(), []);

  const create = async () => {
    const { refreshLabels, setLabel, showToast } = useStore.getState();
    if (!name.trim()) return;
    try {
      const label = await mail.labels.create(name.trim());
      await refreshLabels();
      await setLabel(label.id, true, ids);
      done();
    } catch (error) {
      const taken = bridgeMessage(error).includes("label-exists");
      showToast(t(taken ? "inbox.labelExists" : "inbox.labelEmpty"));
    }
  };
  return (
    <input
      ref={field}
      id={inputId}
      value={name}
      maxLength={LABEL_NAME_MAX}
      placeholder={t("menu.newLabelPlaceholder")}
      aria-label={t("inbox.labelName")}
      onChange={(event) => setName(event.target.value)}
      onKeyDown={(event) => event.key === "Enter" && create()}
      className="my-1 h-8 w-full rounded-md border border-line-strong bg-surface px-2.5 text-sm focus:border-accent focus-visible:outline-none"
    />
  );
}
