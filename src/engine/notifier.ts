import { appendFileSync } from "node:fs";
import type { Notification, Notifications, ShownNotification } from "../desktop/desktop";

/** The target of a click on a notification: a message by its id, a draft, or only the window. */
export type NotificationTarget = string | { draftId: string } | null;

/** `action` is the label of a button beside the text. */
interface NotificationExtras extends Pick<Notification, "action" | "silent"> {
  /** Called after the click has opened the target. */
  onClick?: () => void;
  /** The sign-in code that a click copies. */
  code?: string;
  /** Must not be readable while the app is locked. */
  isSecret?: boolean;
}

interface NotificationEvents {
  onOpen(messageId?: string): void;
  onOpenDraft(draftId: string): void;
}

/** All desktop notifications of the engine go through here. */
export class Notifier {
  /**
   * Kept until they are gone, or a notification could be garbage-collected and lose its click. Secret ones are marked.
   */
  private readonly shown = new Map<ShownNotification, boolean>();

  constructor(
    private readonly notifications: Notifications,
    private readonly events: NotificationEvents,
    /** A file that every notification is written to, for automated runs. */
    private readonly logPath?: string,
  ) {}

  show(
    title: string,
    body: string,
    target: NotificationTarget = null,
    { onClick, code, isSecret = false, ...extras }: NotificationExtras = {},
  ): void {
    if (this.logPath) appendFileSync(this.logPath, logLine(title, body, target, code));
    if (!this.notifications.available()) return;
    const forget = () => this.shown.delete(notification);
    const notification = this.notifications.show({
      ...extras,
      title,
      body,
      onClose: forget,
      onFail: forget,
      onClick: () => {
        forget();
        this.events.onOpen(typeof target === "string" ? target : undefined);
        if (target && typeof target === "object") this.events.onOpenDraft(target.draftId);
        onClick?.();
      },
    });
    this.shown.set(notification, isSecret);
  }

  closeSecrets(): void {
    for (const [notification, isSecret] of [...this.shown]) if (isSecret) notification.close();
  }
}

function logLine(title: string, body: string, target: NotificationTarget, code?: string): string {
  const isDraft = target !== null && typeof target === "object";
  const entry = {
    title,
    messageId: typeof target === "string" ? target : null,
    ...(isDraft && { draftId: target.draftId }),
    ...(code && { code, action: "copy" }),
    ...((isDraft || code || /sign-in code/i.test(body)) && { body }),
  };
  return `${JSON.stringify(entry)}\n`;
}
