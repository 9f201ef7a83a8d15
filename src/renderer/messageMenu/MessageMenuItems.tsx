import { ArrowLeft, ArrowRight, Ban } from "lucide-react";
import type { ReactNode } from "react";
import { type ActionTarget, actionLabel, useAddedActions } from "../actions/action";
import { ACTIONS } from "../actions/mailActions";
import { useT } from "../i18n/useT";
import { openBlock } from "../list/BlockSheet";
import { TAB_ICONS } from "../list/tabIcons";
import { folderIcon } from "../sidebar/folderIcons";
import { useStore } from "../store/store";
import { tabKey, visibleTabs } from "../store/tabs";
import { folderChoiceLabel } from "../store/views";
import { focusMessageList } from "../ui/focusMessageList";
import { MenuHeading, MenuItem, MenuOption, MenuSeparator } from "../ui/Menu";
import type { MenuChoices } from "./menuChoices";

/** Closes the menu and returns the focus to the list. */
export function closeMenuAndFocusList(): void {
  useStore.getState().closeMenu();
  requestAnimationFrame(focusMessageList);
}

/** Handles a choice that completes the menu's work. */
export const choose = (carryOut: () => unknown) => () => {
  carryOut();
  closeMenuAndFocusList();
};

export interface MenuSectionProps {
  ids: string[];
  choices: MenuChoices;
}

export function MenuGroup({
  label,
  showsHeading,
  children,
}: {
  label: string;
  showsHeading?: boolean;
  children: ReactNode;
}) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has no place in a menu
    <div role="group" aria-label={label}>
      {showsHeading && <MenuHeading>{label}</MenuHeading>}
      {children}
    </div>
  );
}

const MARKS = [ACTIONS.read, ACTIONS.unread, ACTIONS.notSpam, ACTIONS.spam];

export function MessageActionItems({ ids, choices, onMoveTo }: MenuSectionProps & { onMoveTo: () => void }) {
  const t = useT();
  const { senders, inSpam, offersMarkUnread } = choices;
  const target: ActionTarget = { ids, isRead: offersMarkUnread, role: inSpam ? "spam" : null };
  const offered = [...MARKS, ...useAddedActions("menu")].filter(
    ({ isOffered }) => isOffered?.(target) ?? true,
  );
  return (
    <MenuGroup label={t("menu.actions")}>
      {choices.folders.length > 0 && (
        <MenuItem icon={ArrowRight} onSelect={onMoveTo}>
          {t("menu.moveTo")}
        </MenuItem>
      )}
      {offered.map((action) => (
        <MenuItem key={actionLabel(action, t)} icon={action.icon} onSelect={choose(() => action.run(target))}>
          {actionLabel(action, t)}
        </MenuItem>
      ))}
      {senders.length > 0 && (
        <MenuItem
          icon={Ban}
          onSelect={() => {
            useStore.getState().closeMenu();
            openBlock(senders);
          }}
        >
          {senders.length === 1
            ? t("menu.block", { name: senders[0]!.name || senders[0]!.email })
            : t("menu.blockMany", { n: senders.length })}
        </MenuItem>
      )}
    </MenuGroup>
  );
}

export function FolderChooser({ ids, choices, onBack }: MenuSectionProps & { onBack: () => void }) {
  const t = useT();
  const folders = useStore((state) => state.folders);
  return (
    <MenuGroup label={t("menu.moveTo")}>
      <MenuItem icon={ArrowLeft} onSelect={onBack}>
        {t("menu.moveTo")}
      </MenuItem>
      <MenuSeparator />
      {choices.folders.map((folder) => (
        <MenuItem
          key={folder.id}
          icon={folderIcon(folder.role)}
          onSelect={choose(() => useStore.getState().moveTo(folder.id, ids))}
        >
          {folderChoiceLabel(folder, folders)}
        </MenuItem>
      ))}
    </MenuGroup>
  );
}

export function MoveToTabItems({ ids, choices }: MenuSectionProps) {
  const t = useT();
  const tabs = visibleTabs(useStore((state) => state.settings));
  if (tabs.length < 2) return null;
  return (
    <>
      <MenuSeparator />
      <MenuGroup showsHeading label={t("menu.moveToTab")}>
        {tabs.map((tab) => (
          <MenuOption
            key={tab}
            icon={TAB_ICONS[tab]}
            chosen={tab === choices.tab}
            onSelect={choose(() => useStore.getState().moveToTab(tab, ids))}
          >
            {t(tabKey(tab))}
          </MenuOption>
        ))}
      </MenuGroup>
    </>
  );
}
