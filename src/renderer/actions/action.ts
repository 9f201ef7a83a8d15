import type { LucideIcon } from "lucide-react";
import { create } from "zustand";
import type { MessageKey } from "../../common/i18n/english";
import type { FolderRole } from "../../common/records/accounts";
import type { Translate } from "../i18n/useT";

/** The messages that an action is offered for, and how they stand. */
export interface Target {
  /** Without them the store finds the messages itself: the selection, else the open one. */
  ids?: string[];
  /** The message whose toolbar offers it. Some actions keep to that one although others are selected. */
  openId?: string;
  /** Of the folder that they lie in. */
  role?: FolderRole | null;
  read?: boolean;
  starred?: boolean;
  snoozed?: boolean;
  /** All of the view is selected, also what isn't loaded. */
  whole?: boolean;
}

/** One thing that can be done with mail. Toolbars, menus, keys, the palette and the list of keys all read it here. */
export interface MailAction {
  /** A text of the catalogue, or the words themselves. */
  label: MessageKey | (() => string);
  /** What toolbars say in place of it: there the name tells the key too. */
  tip?: MessageKey;
  icon?: LucideIcon;
  /** Toolbars show its name in place of the icon. */
  named?: boolean;
  /** It's on, for one that can be on or off. */
  pressed?: (on: Target) => boolean;
  /** Its button must not do it twice at a double click: the second would meet the next message. */
  once?: boolean;
  /** As `KeyboardEvent.key` has them. */
  keys?: readonly string[];
  /** What the key does, where that isn't quite what the button does. */
  press?: () => unknown;
  /** Whether toolbars and menus offer it; its key works anywhere. */
  when?: (on: Target) => boolean;
  run: (on: Target) => unknown;
}

type Place = "reader" | "selection" | "menu" | "palette";

/** An action that another subject brings, such as a plug-in's command. */
export interface AddedAction extends MailAction {
  id: string;
  places: readonly Place[];
  /** Whose it is; the palette shows it and finds it by that. */
  owner?: string;
  /** The palette shows this beside it. It binds no key. */
  hint?: string;
}

const useAdded = create<Record<string, readonly AddedAction[]>>(() => ({}));

/**
 * Offers a subject's actions beside the program's own, in place of those that it gave before:
 *
 *     setActions("plugins", commands.map((command) => ({ id: …, label: () => command.title, places: ["palette"], run })));
 */
export function setActions(subject: string, actions: readonly AddedAction[]): void {
  useAdded.setState({ [subject]: actions });
}

export const addedActions = () => Object.values(useAdded.getState()).flat();

export function useAddedActions(place: Place): AddedAction[] {
  return Object.values(useAdded())
    .flat()
    .filter(({ places }) => places.includes(place));
}

export function nameOf({ label }: MailAction, t: Translate): string {
  return typeof label === "string" ? t(label) : label();
}
