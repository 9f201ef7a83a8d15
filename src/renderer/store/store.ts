import { create } from "zustand";
import { type SettingsActions, settingsActions } from "./appSettings";
import { type BootActions, bootActions } from "./boot";
import { type BulkActions, bulkActions } from "./bulk";
import { type ComposeActions, composeActions } from "./composing";
import { type FilingActions, filingActions } from "./filing";
import { type LoadingActions, loadingActions } from "./loading";
import { type MailActions, mailActions } from "./mailActions";
import { type NoticeActions, noticeActions } from "./notices";
import { type OpenMessageActions, openMessageActions } from "./openMessage";
import { type RefreshActions, refreshActions } from "./refresh";
import { type ReportActions, reportActions } from "./reports";
import { type ScreenActions, screenActions } from "./screens";
import { type SelectionActions, selectionActions } from "./selection";
import { type SnoozeActions, snoozeActions } from "./snoozing";
import { initialState, type ViewState } from "./state";
import { type ViewingActions, viewingActions } from "./viewing";

export interface Store
  extends ViewState,
    BootActions,
    RefreshActions,
    ViewingActions,
    LoadingActions,
    OpenMessageActions,
    SelectionActions,
    MailActions,
    FilingActions,
    SnoozeActions,
    BulkActions,
    ComposeActions,
    NoticeActions,
    ReportActions,
    ScreenActions,
    SettingsActions {}

export type SetStore = (part: Partial<Store> | ((state: Store) => Partial<Store>)) => void;
export type GetStore = () => Store;

/**
 * All the state that the screens show and all actions on it, with one file per feature. Components read it
 * with a selector, other code with `useStore.getState()`. Fields are replaced, never changed in place.
 */
export const useStore = create<Store>()((set, get) => ({
  ...initialState(),
  ...bootActions(set, get),
  ...refreshActions(set, get),
  ...viewingActions(set, get),
  ...loadingActions(set, get),
  ...openMessageActions(set, get),
  ...selectionActions(set, get),
  ...mailActions(set, get),
  ...filingActions(set, get),
  ...snoozeActions(set, get),
  ...bulkActions(set, get),
  ...composeActions(set, get),
  ...noticeActions(set, get),
  ...reportActions(set, get),
  ...screenActions(set, get),
  ...settingsActions(set, get),
}));
