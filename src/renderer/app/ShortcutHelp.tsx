import { create } from "zustand";
import { useT } from "../i18n/useT";
import { Dialog } from "../ui/Dialog";

export const useShortcutHelp = create(() => ({ open: false }));

/** The keys of the mail screen: each entry of the text is a key and what it does. */
export function ShortcutHelp() {
  const t = useT();
  const open = useShortcutHelp((state) => state.open);
  if (!open) return null;
  const entries = t("shortcuts.help")
    .split(/\n| · /)
    .map((entry) => /^(\S+)\s+(.+)$/.exec(entry.trim()))
    .filter((entry) => entry !== null);
  return (
    <Dialog
      title={t("whatsNew.help")}
      level="dialog"
      width="max-w-lg"
      onClose={() => useShortcutHelp.setState({ open: false })}
    >
      <dl className="grid grid-cols-2 gap-x-8 gap-y-2">
        {entries.map(([text, key, meaning]) => (
          <div key={text} className="flex items-center gap-3">
            <dt className="min-w-16">
              <kbd className="rounded-sm border border-line-strong bg-sunken px-1.5 py-0.5 font-sans text-xs font-medium">
                {key}
              </kbd>
            </dt>
            <dd>{meaning}</dd>
          </div>
        ))}
      </dl>
    </Dialog>
  );
}
