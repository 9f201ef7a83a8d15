import { Settings2 } from "lucide-react";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { IconButton } from "../ui/IconButton";
import { NavRow } from "./NavRow";

export function LabelsNav() {
  const t = useT();
  const labels = useStore((state) => state.labels);
  const shownLabelId = useStore((state) =>
    state.route === "mail" && state.view.kind === "label" ? state.view.labelId : null,
  );
  const { setView, setLabel, openSettings } = useStore.getState();
  const openLabelSettings = () => openSettings("inbox", "labels");

  return (
    <section className="mt-3">
      <div className="flex h-7 items-center pr-1 pl-2.5">
        <h2 className="flex-1 text-xs font-medium text-muted">{t("labels.section")}</h2>
        <IconButton icon={Settings2} size="sm" label={t("labels.manage")} onClick={openLabelSettings} />
      </div>
      {labels.length === 0 && (
        <button
          type="button"
          onClick={openLabelSettings}
          className="h-7 w-full rounded-md px-2.5 text-left text-xs text-muted hover:bg-hover hover:text-ink"
        >
          {t("labels.manage")}
        </button>
      )}
      {labels.map((label) => (
        <NavRow
          key={label.id}
          active={shownLabelId === label.id}
          dotColor={label.color}
          label={label.name}
          unreadCount={label.unread}
          onClick={() => setView({ kind: "label", labelId: label.id })}
          onDropMail={(ids) => void setLabel(label.id, true, ids)}
        />
      ))}
    </section>
  );
}
