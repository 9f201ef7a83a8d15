import { useT } from "../i18n/useT";
import { Dialog } from "../ui/Dialog";
import { SHORTCUTS, useShortcutHelp } from "./shortcuts";

/** Lists the keyboard shortcuts of the mail screen. */
export function ShortcutHelp() {
  const t = useT();
  const isOpen = useShortcutHelp((state) => state.isOpen);
  if (!isOpen) return null;
  return (
    <Dialog
      title={t("whatsNew.help")}
      layer="dialog"
      width="max-w-lg"
      onClose={() => useShortcutHelp.setState({ isOpen: false })}
    >
      <dl className="grid grid-cols-2 gap-x-8 gap-y-2">
        {SHORTCUTS.map(
          ({ keys, keyLabel = keys[0], help }) =>
            help && (
              <div key={help} className="flex items-center gap-3">
                <dt className="min-w-20">
                  <kbd className="rounded-sm border border-line-strong bg-sunken px-1.5 py-0.5 font-sans text-xs font-medium">
                    {keyLabel}
                  </kbd>
                </dt>
                <dd>{t(help)}</dd>
              </div>
            ),
        )}
      </dl>
    </Dialog>
  );
}
