import type { LucideIcon } from "lucide-react";
import { type KeyboardEvent, useEffect, useState } from "react";
import { create } from "zustand";
import { type AddedAction, actionLabel, useAddedActions } from "../actions/action";
import { ACTIONS } from "../actions/mailActions";
import { useT } from "../i18n/useT";
import { UNIFIED_INBOX } from "../store/state";
import { useStore } from "../store/store";
import { classes } from "../ui/classes";
import { Modal } from "../ui/Modal";
import { isModalOpen } from "../ui/openModals";
import { shortcutKey } from "../ui/shortcutKey";

/** Code that adds commands can subscribe to this, to update them when the palette opens. */
export const useCommandPalette = create(() => ({ open: false }));

type Entry = Omit<AddedAction, "places">;

const store = () => useStore.getState();

const BUILT_IN: Entry[] = [
  {
    ...ACTIONS.compose,
    id: "builtin:compose",
    hint: ACTIONS.compose.keys[0],
    run: () => store().accounts.length > 0 && ACTIONS.compose.run(),
  },
  { id: "builtin:inbox", label: "palette.inbox", run: () => store().setView(UNIFIED_INBOX) },
  { id: "builtin:tracking", label: "palette.tracking", run: () => store().setRoute("tracking") },
  { id: "builtin:settings", label: "palette.settings", run: () => store().setRoute("settings") },
];

function toggleOnKey(event: globalThis.KeyboardEvent): void {
  const isToggle =
    (event.ctrlKey || event.metaKey) && !event.altKey && shortcutKey(event).toLowerCase() === "k";
  // In the editor, the same shortcut edits a link.
  const inEditor = event.target instanceof HTMLElement && event.target.isContentEditable;
  const { open } = useCommandPalette.getState();
  if (!isToggle || inEditor || (!open && isModalOpen())) return;
  event.preventDefault();
  useCommandPalette.setState({ open: !open });
}

/** Finds any command by name. Ctrl+K opens it from anywhere. */
export function CommandPalette() {
  const open = useCommandPalette((state) => state.open);
  useEffect(() => {
    window.addEventListener("keydown", toggleOnKey, true);
    return () => window.removeEventListener("keydown", toggleOnKey, true);
  }, []);
  return open ? <Palette /> : null;
}

function Palette() {
  const t = useT();
  const [query, setQuery] = useState("");
  const [selectedIndex, setSelectedIndex] = useState(0);
  const wanted = query.trim().toLowerCase();
  const added: Entry[] = useAddedActions("palette");
  // Actions added by an open mail come last, so that they don't change the command that Enter runs first.
  const ofPlugins = added.filter(({ owner }) => owner);
  const others = added.filter(({ owner }) => !owner);
  const entries = [...ofPlugins, ...BUILT_IN, ...others].filter((entry) =>
    `${actionLabel(entry, t)} ${entry.owner ?? ""}`.toLowerCase().includes(wanted),
  );
  const close = () => useCommandPalette.setState({ open: false });
  const run = (entry: Entry | undefined) => {
    if (!entry) return;
    close();
    entry.run({});
  };

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const actions: Record<string, () => void> = {
      ArrowDown: () => setSelectedIndex(Math.min(selectedIndex + 1, entries.length - 1)),
      ArrowUp: () => setSelectedIndex(Math.max(selectedIndex - 1, 0)),
      Enter: () => run(entries[selectedIndex]),
    };
    const action = actions[event.key];
    if (!action) return;
    event.preventDefault();
    action();
  };

  return (
    <Modal
      label={t("palette.placeholder")}
      onClose={close}
      position="flex justify-center px-6 pt-[12vh]"
      className="animate-rise h-fit w-[560px] max-w-full overflow-hidden rounded-xl border bg-raised shadow-float"
    >
      <div className="flex items-center gap-3 border-b px-4">
        <input
          data-autofocus
          value={query}
          placeholder={t("palette.placeholder")}
          aria-label={t("palette.placeholder")}
          role="combobox"
          aria-expanded="true"
          aria-controls="palette-entries"
          aria-activedescendant={entries[selectedIndex] && `palette-${entries[selectedIndex].id}`}
          onChange={(event) => {
            setQuery(event.target.value);
            setSelectedIndex(0);
          }}
          onKeyDown={onKeyDown}
          className="h-12 min-w-0 flex-1 bg-transparent text-lg focus-visible:outline-none"
        />
        <kbd className="font-sans text-xs text-muted">{t("palette.hint")}</kbd>
      </div>
      <div id="palette-entries" role="listbox" className="max-h-80 overflow-y-auto p-1.5">
        {entries.length === 0 && (
          <p className="px-3 py-6 text-center text-sm text-muted">{t("palette.noResults")}</p>
        )}
        {entries.map((entry, index) => (
          <button
            key={entry.id}
            id={`palette-${entry.id}`}
            type="button"
            role="option"
            aria-selected={index === selectedIndex}
            tabIndex={-1}
            onPointerMove={() => setSelectedIndex(index)}
            onClick={() => run(entry)}
            className={classes(
              "flex h-10 w-full items-center gap-3 rounded-md px-3 text-left text-base",
              index === selectedIndex && "bg-hover",
            )}
          >
            {added.length > 0 && <EntryIcon icon={entry.icon} />}
            <span className="min-w-0 flex-1 truncate">
              {actionLabel(entry, t)}
              {entry.owner && <span className="ml-2 text-sm text-muted">{entry.owner}</span>}
            </span>
            {entry.hint && <kbd className="font-sans text-xs text-muted">{entry.hint}</kbd>}
          </button>
        ))}
      </div>
    </Modal>
  );
}

const EntryIcon = ({ icon: Icon }: { icon?: LucideIcon }) => (
  <span aria-hidden className="size-4 shrink-0 text-muted">
    {Icon && <Icon className="size-4" />}
  </span>
);
