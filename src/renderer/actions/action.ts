import type { LucideIcon } from "lucide-react";
import { create } from "zustand";
import type { MessageKey } from "../../common/i18n/english";
import type { FolderRole } from "../../common/records/accounts";
import type { Translate } from "../i18n/useT";

/** The messages that an action is offered for, and their state. */
export interface ActionTarget {
  /** If absent, the store uses the selection, or else the open message. */
  ids?: string[];
  /** The message whose toolbar offers the action. Some actions apply to it even if others are selected. */
  openId?: string;
  /** The role of the folder that the messages are in. */
  role?: FolderRole | null;
  isRead?: boolean;
  isStarred?: boolean;
  isSnoozed?: boolean;
  /** The whole view is selected, including rows that aren't loaded. */
  isWholeView?: boolean;
}

/** An action on mail. Toolbars, menus, shortcuts, the palette and the shortcut help are all built from these. */
export interface MailAction {
  /** A catalogue key, or a function that returns the text. */
  label: MessageKey | (() => string);
  /** Replaces the label in toolbars whose messages the shortcut acts on, too; the text names it. */
  toolbarLabel?: MessageKey;
  icon?: LucideIcon;
  /** Toolbars show its name in place of the icon. */
  showsLabel?: boolean;
  /** Whether a toggle action is on. */
  isToggledOn?: (target: ActionTarget) => boolean;
  /** Values of `KeyboardEvent.key`. */
  keys?: readonly string[];
  /** The shortcut's handler, if it differs from the button's. */
  onShortcut?: () => unknown;
  /** Whether toolbars and menus offer it; its key works anywhere. */
  isOffered?: (target: ActionTarget) => boolean;
  run: (target: ActionTarget) => unknown;
}

type Place = "reader" | "selection" | "menu" | "palette";

/** An action added by another feature, such as a plug-in's command. */
export interface AddedAction extends MailAction {
  id: string;
  places: readonly Place[];
  /** The action's owner; the palette shows this name and searches it. */
  owner?: string;
  /** Shown beside the action in the palette. It doesn't bind a key. */
  hint?: string;
}

const useActionRegistry = create<Record<string, readonly AddedAction[]>>(() => ({}));

/**
 * Offers a feature's actions beside the built-in ones, replacing those that it registered before:
 *
 *     registerActions("plugins", commands.map((command) => ({ id: …, label: () => command.title, places: ["palette"], run })));
 */
export function registerActions(feature: string, actions: readonly AddedAction[]): void {
  useActionRegistry.setState({ [feature]: actions });
}

export const getAddedActions = () => Object.values(useActionRegistry.getState()).flat();

export function useAddedActions(place: Place): AddedAction[] {
  return Object.values(useActionRegistry())
    .flat()
    .filter(({ places }) => places.includes(place));
}

export function actionLabel({ label }: MailAction, t: Translate): string {
  return typeof label === "string" ? t(label) : label();
}
