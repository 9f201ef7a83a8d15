import type { Notification, Notifications, ShownNotification } from "../../desktop/desktop";

/** What a click on a notification opens: a message by its id, a draft, or only the window. */
export type ToastTarget = string | { draftId: string } | null;

export interface ToastEvents {
  onOpen(messageId?: string): void;
  onOpenDraft(draftId: string): void;
}

/** The one road by which the engine shows desktop notifications. */
export class Toaster {
  /** Held until they are gone: a notification that nothing holds may lose its click. */
  private readonly shown = new Set<ShownNotification>();

  constructor(
    private readonly notifications: Notifications,
    private readonly events: ToastEvents,
  ) {}

  show(
    title: string,
    body: string,
    target: ToastTarget = null,
    onClick?: () => void,
    extras: Pick<Notification, "action" | "silent"> = {},
  ): void {
    if (!this.notifications.available()) return;
    const forget = () => this.shown.delete(notification);
    const notification = this.notifications.show({
      ...extras,
      title,
      body,
      onClose: forget,
      onClick: () => {
        forget();
        this.events.onOpen(typeof target === "string" ? target : undefined);
        if (target && typeof target === "object") this.events.onOpenDraft(target.draftId);
        onClick?.();
      },
    });
    this.shown.add(notification);
  }
}
