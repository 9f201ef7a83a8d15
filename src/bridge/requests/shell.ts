import type { MessageSummary } from "../../common/records/messages";

export interface ShellRequests {
  openExternal(url: string): void;
  /** This sender's mail then loads its pictures and shows no warnings, unless it fails the sender check. */
  trustSender(accountId: string, email: string): void;
  appVersion(): string;
  /** The features that are available on this machine. */
  features(): { plugins: boolean; startAtLogin: boolean; tray: boolean };
  /** Whether Windows has muted all notifications, or only this program's. */
  windowsNotifications(): { appOff: boolean; allOff: boolean };
  openNotificationSettings(): void;
  /** Copies a sign-in code. It is later cleared from the clipboard, unless the user has turned that off. */
  copyCode(code: string): void;
}

export interface ShellEvents {
  newmail: { accountId: string; messages: MessageSummary[] };
  "code:copied": Record<string, never>;
  /** The user clicked the notification of this message, so the window opens it. */
  "notify:open": { messageId: string };
  /** The computer resumed or is in another time zone, or the window is back after a while. */
  "computer:woke": Record<string, never>;
}
