import { BRAND } from "../common/brand";
import { errorText } from "../common/errors";
import type { MainWindow, Tray } from "../desktop/desktop";
import { type EngineContext, inBackground } from "../engine/context";

const LEGACY_LOGIN_ITEM_NAME = "RU47 Dure";

interface BackgroundOptions {
  quit: () => void;
  /** Arguments for the start at login. */
  loginArguments: string[];
  keepsRunningWhenAutomated: boolean;
}

/**
 * Keeps the program running after its window is closed, with a tray icon to bring it back. Without a tray, the user
 * couldn't find the window or quit the program, so closing the window quits.
 */
export class Background {
  private isStopped = false;
  private tray: Tray | null = null;

  constructor(
    private readonly context: EngineContext,
    private readonly options: BackgroundOptions,
  ) {}

  /** Whether the program keeps running after its window is closed. */
  keepsRunning(): boolean {
    if (this.context.deps.automated && !this.options.keepsRunningWhenAutomated) return false;
    if (this.tray && !this.tray.shown) return false;
    return this.settings.keepRunning;
  }

  /** Applies the settings for starting at login and for the tray icon. */
  applySettings(): void {
    this.applyLoginItem();
    // An automated run shows no tray icon and no notifications.
    if (this.settings.keepRunning && !this.context.deps.automated) this.ensureTray();
    else this.destroyTray();
  }

  /** Makes a close hide this window instead, as long as the program should keep running, and otherwise quit in order. */
  attach(window: MainWindow): void {
    window.onCloseRequest(() => {
      if (this.isStopped) return false;
      if (this.keepsRunning()) {
        window.hide();
        // It fails on a full disk, and the browser waits for our answer.
        inBackground(async () => this.hintOnce());
      } else this.options.quit();
      return true;
    });
  }

  refreshUnreadCount(): void {
    if (!this.tray) return;
    const { store, translate } = this.context;
    const folders = store.listAccounts().flatMap(({ id }) => store.listFolders(id));
    const n = folders.reduce((sum, { role, unreadCount }) => sum + (role === "inbox" ? unreadCount : 0), 0);
    this.tray.setTooltip(n === 0 ? BRAND : `${BRAND} · ${translate("tray.unread", { n })}`);
  }

  /** From now on, closing the window really closes it. */
  stop(): void {
    this.isStopped = true;
    this.destroyTray();
  }

  private get settings() {
    return this.context.store.getSettings().notifications;
  }

  private applyLoginItem(): void {
    const { desktop, canStartAtLogin } = this.context.deps;
    if (!canStartAtLogin) return;
    try {
      const enabled = this.settings.startAtLogin;
      const command = [...desktop.installer.loginCommand(), ...this.options.loginArguments, "--background"];
      desktop.setLoginItem({ name: BRAND, enabled, command });
      desktop.setLoginItem({ name: LEGACY_LOGIN_ITEM_NAME, enabled: false, command: [] });
    } catch (error) {
      console.error("[main] login item:", errorText(error));
    }
  }

  private ensureTray(): void {
    const { translate, deps } = this.context;
    const onClick = () => deps.showWindow();
    this.tray ??= deps.desktop.createTray({ tooltip: BRAND, onClick });
    this.tray.setMenu([
      { label: translate("tray.open"), onClick },
      "separator",
      { label: translate("tray.quit"), onClick: this.options.quit },
    ]);
    this.refreshUnreadCount();
  }

  private destroyTray(): void {
    this.tray?.destroy();
    this.tray = null;
  }

  /** Tells the user, the first time only, that the program goes on running in the tray. */
  private hintOnce(): void {
    const { store, translate, deps } = this.context;
    const { notifications } = deps.desktop;
    if (this.settings.trayHintShown) return;
    store.setSettings({ notifications: { ...this.settings, trayHintShown: true } });
    if (deps.automated || !notifications.available()) return;
    notifications.show({
      title: translate("tray.hintTitle"),
      body: translate("tray.hintBody"),
      silent: true,
    });
  }
}
