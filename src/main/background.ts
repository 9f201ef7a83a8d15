import { BRAND } from "../common/brand";
import { errorText } from "../common/errors";
import type { AppSettings } from "../common/records/settings";
import type { Desktop, MainWindow, Tray } from "../desktop/desktop";
import { type EngineContext, inBackground } from "../engine/context";

const LEGACY_LOGIN_ITEM_NAME = "RU47 Dure";

interface BackgroundOptions {
  desktop: Desktop;
  showMainWindow: () => void;
  quit: () => void;
  settings: () => AppSettings;
  saveSettings: (patch: Partial<AppSettings>) => void;
  /** A text in the user's language. */
  translate: EngineContext["translate"];
  unreadCount: () => number;
  /** The command that starts the program; null if it can't start at login. */
  loginCommand: (() => string[]) | null;
  /** An automated run shows no tray icon and no notifications. */
  automated: boolean;
  keepsRunningWhenAutomated: boolean;
}

/**
 * Keeps the program running after its window is closed, with a tray icon to bring it back. Without a tray, the user
 * couldn't find the window or quit the program, so closing the window quits.
 */
export class Background {
  private isStopped = false;
  private tray: Tray | null = null;

  constructor(private readonly options: BackgroundOptions) {}

  /** Whether the program keeps running after its window is closed. */
  keepsRunning(): boolean {
    if (this.options.automated && !this.options.keepsRunningWhenAutomated) return false;
    if (this.tray && !this.tray.shown) return false;
    return this.options.settings().notifications.keepRunning;
  }

  /** Applies the settings for starting at login and for the tray icon. */
  applySettings(): void {
    this.applyLoginItem();
    if (this.options.settings().notifications.keepRunning && !this.options.automated) this.ensureTray();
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
    const { unreadCount, translate } = this.options;
    const n = unreadCount();
    this.tray.setTooltip(n === 0 ? BRAND : `${BRAND} · ${translate("tray.unread", { n })}`);
  }

  /** From now on, closing the window really closes it. */
  stop(): void {
    this.isStopped = true;
    this.destroyTray();
  }

  private applyLoginItem(): void {
    const { desktop, loginCommand, settings } = this.options;
    if (!loginCommand) return;
    try {
      const enabled = settings().notifications.startAtLogin;
      desktop.setLoginItem({ name: BRAND, enabled, command: [...loginCommand(), "--background"] });
      desktop.setLoginItem({ name: LEGACY_LOGIN_ITEM_NAME, enabled: false, command: [] });
    } catch (error) {
      console.error("[main] login item:", errorText(error));
    }
  }

  private ensureTray(): void {
    const { desktop, showMainWindow, quit, translate } = this.options;
    this.tray ??= desktop.createTray({ tooltip: BRAND, onClick: showMainWindow });
    this.tray.setMenu([
      { label: translate("tray.open"), onClick: showMainWindow },
      "separator",
      { label: translate("tray.quit"), onClick: quit },
    ]);
    this.refreshUnreadCount();
  }

  private destroyTray(): void {
    this.tray?.destroy();
    this.tray = null;
  }

  /** Tells the user, the first time only, that the program goes on running in the tray. */
  private hintOnce(): void {
    const { settings, saveSettings, desktop, automated, translate } = this.options;
    const { notifications } = settings();
    if (notifications.trayHintShown) return;
    saveSettings({ notifications: { ...notifications, trayHintShown: true } });
    if (automated || !desktop.notifications.available()) return;
    desktop.notifications.show({
      title: translate("tray.hintTitle"),
      body: translate("tray.hintBody"),
      silent: true,
    });
  }
}
