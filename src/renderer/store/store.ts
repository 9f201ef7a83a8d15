import { create } from "zustand";
import { type BootActions, bootActions } from "./boot";
import { type BulkActions, bulkActions } from "./bulk";
import { type LoadingActions, loadingActions } from "./loading";
import { type MailActions, mailActions } from "./mailActions";
import { type RefreshActions, refreshActions } from "./refresh";
import { type ScreenActions, screenActions } from "./screens";
import { type SelectionActions, selectionActions } from "./selection";
import { startState, type ViewState } from "./state";

export interface Store
  extends ViewState,
    ScreenActions,
    RefreshActions,
    LoadingActions,
    MailActions,
    SelectionActions,
    BulkActions,
    BootActions {}

export type SetStore = (part: Partial<Store> | ((state: Store) => Partial<Store>)) => void;
export type GetStore = () => Store;

/**
 * Everything the screens show, and every action on it. Components read it with a selector, other code with
 * `useStore.getState()`. Fields are replaced, never changed in place.
 */
export const useStore = create<Store>()((set, get) => ({
  ...startState(),
  ...screenActions(set, get),
  ...refreshActions(set, get),
  ...loadingActions(set, get),
  ...mailActions(set, get),
  ...selectionActions(set, get),
  ...bulkActions(set, get),
  ...bootActions(set, get),
}));
