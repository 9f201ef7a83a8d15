import { Plus, Settings2 } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { LABEL_NAME_MAX } from "../../common/labels";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { Form } from "../ui/Form";
import { MenuItem, MenuSeparator } from "../ui/Menu";
import { choose, closeMenuAndFocusList, MenuGroup, type MenuSectionProps } from "./MessageMenuItems";

export function LabelItems({ ids, choices }: MenuSectionProps) {
  const t = useT();
  const labels = useStore((state) => state.labels);
  const [naming, setNaming] = useState(false);
  const { setLabel, closeMenu, openSettings } = useStore.getState();
  return (
    <>
      <MenuSeparator />
      <MenuGroup showsHeading label={t("menu.labels")}>
        {labels.length === 0 && <p className="px-2.5 py-1 text-sm text-muted">{t("menu.noLabels")}</p>}
        {labels.map(({ id, name, color }) => {
          const on = choices.allHaveLabel(id);
          return (
            <MenuItem key={id} dot={color} checked={on} onSelect={choose(() => setLabel(id, !on, ids))}>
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
      </MenuGroup>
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
  const field = useRef<HTMLInputElement>(null);
  const [name, setName] = useState("");
  useEffect(() => field.current?.focus(), []);

  const create = async () => {
    const { refreshLabels, setLabel } = useStore.getState();
    if (!name.trim()) return;
    const label = await mail.labels.create(name.trim());
    await refreshLabels();
    await setLabel(label.id, true, ids);
    closeMenuAndFocusList();
  };
  return (
    <Form onSubmit={create}>
      <input
        ref={field}
        value={name}
        maxLength={LABEL_NAME_MAX}
        placeholder={t("menu.newLabelPlaceholder")}
        aria-label={t("inbox.labelName")}
        onChange={(event) => setName(event.target.value)}
        onKeyDown={(event) => {
          // Keep typed letters from the menu, which would use them to jump to an item.
          if (event.key !== "Escape") event.stopPropagation();
        }}
        className="my-1 h-8 w-full rounded-md border border-line-strong bg-surface px-2.5 text-sm focus:border-accent focus-visible:outline-none"
      />
    </Form>
  );
}
