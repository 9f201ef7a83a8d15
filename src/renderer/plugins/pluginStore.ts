import { create } from "zustand";
import type { PluginDialogSpec } from "../../common/plugins/messages";
import {
  type CatalogueState,
  type InstallPreview,
  isActivePlugin,
  type PluginAccountState,
  type PluginRecord,
} from "../../common/records/plugins";
import { type AccountActions, accountActions } from "./account/accountActions";
import { type InstallActions, installActions } from "./install/installActions";

/** The action to resume once the user has signed in. */
export type AfterSignIn = { kind: "none" | "file" } | { kind: "install" | "enable"; id: string };

interface PluginState {
  /** In order of installation. */
  plugins: PluginRecord[];
  loaded: boolean;
  /** How often each plug-in has been updated since the window opened; an update reloads its frames. */
  updateCountById: Record<string, number>;
  sidebarPluginId: string | null;
  sidebarOpen: boolean;
  dialog: PluginDialogSpec | null;
  /** Waits for the user's consent. */
  installPreview: InstallPreview | null;
  installing: boolean;
  installError: string | null;
  /** The plug-in whose settings page is expanded. */
  settingsPageFor: string | null;
  catalog: CatalogueState | null;
  catalogLoading: boolean;
  /** The plug-in of the catalogue that is being fetched and verified. */
  downloading: string | null;
  account: PluginAccountState | null;
  signInSheet: { after: AfterSignIn } | null;
  accountError: string | null;
  /** Whether the sheet that offers the account's plug-ins for this computer is open. */
  restoreSheet: boolean;
  restoring: boolean;
}

interface PluginActions {
  load(): Promise<void>;
  openSidebar(id?: string): void;
  /** Called when the user opens or collapses the panel beside the mail. */
  setSidebarOpen(open: boolean): void;
  /** Replaces any open dialog. */
  openDialog(dialog: PluginDialogSpec): void;
  closeDialog(): void;
  toggleSettingsPage(id: string): void;
}

export interface PluginStore extends PluginState, PluginActions, InstallActions, AccountActions {}
export type SetPlugins = (part: Partial<PluginState>) => void;
export type GetPlugins = () => PluginStore;

const SIDEBAR_KEY = "nuvelo.pluginSidebar";

function readSidebarPref(): boolean {
  try {
    return localStorage.getItem(SIDEBAR_KEY) !== "closed";
  } catch {
    return true;
  }
}

function writeSidebarPref(open: boolean): void {
  try {
    localStorage.setItem(SIDEBAR_KEY, open ? "open" : "closed");
  } catch {
    // The preference then lasts only as long as the page.
  }
}

const START: PluginState = {
  plugins: [],
  loaded: false,
  updateCountById: {},
  sidebarPluginId: null,
  sidebarOpen: readSidebarPref(),
  dialog: null,
  installPreview: null,
  installing: false,
  installError: null,
  settingsPageFor: null,
  catalog: null,
  catalogLoading: false,
  downloading: null,
  account: null,
  signInSheet: null,
  accountError: null,
  restoreSheet: false,
  restoring: false,
};

/** The window's plug-in state. It exists only where plug-ins run. */
export const usePluginStore = create<PluginStore>()((set, get) => ({
  ...START,
  ...installActions(set, get),
  ...accountActions(set, get),

  async load() {
    const plugins = await mail.plugins.list();
    const { sidebarPluginId: chosen, dialog } = get();
    const isActive = (id: string | undefined) => isActivePlugin(plugins.find((plugin) => plugin.id === id));
    const hasSidebar = pluginsWithSidebar(plugins).some(({ id }) => id === chosen);
    set({
      plugins,
      loaded: true,
      sidebarPluginId: hasSidebar ? chosen : null,
      // Close the UI of a plug-in that has been switched off.
      dialog: isActive(dialog?.pluginId) ? dialog : null,
    });
    if (!get().account) void get().loadAccount();
  },

  openSidebar(id) {
    set({ sidebarOpen: true, ...(id && { sidebarPluginId: id }) });
    writeSidebarPref(true);
  },
  setSidebarOpen(open) {
    set({ sidebarOpen: open });
    writeSidebarPref(open);
  },
  openDialog: (dialog) => set({ dialog }),
  closeDialog: () => set({ dialog: null }),

  toggleSettingsPage: (id) => set({ settingsPageFor: get().settingsPageFor === id ? null : id }),
}));

export const pluginsWithSidebar = (plugins: readonly PluginRecord[]): PluginRecord[] =>
  plugins.filter((plugin) => isActivePlugin(plugin) && plugin.manifest.extensionPoints.sidebar);

/** The active plug-ins. */
export function useActivePlugins(): PluginRecord[] {
  return usePluginStore((state) => state.plugins).filter(isActivePlugin);
}

/** Changes whenever a plug-in's pages must reload. */
export function frameKey({ id, version }: PluginRecord, updates: Record<string, number>): string {
  return `${id}@${version}#${updates[id] ?? 0}`;
}
