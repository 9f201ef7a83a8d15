import { setTimeout as sleep } from "node:timers/promises";
import { bodyText } from "../../common/html/htmlToText";
import { listedTab } from "../../common/inboxTabs";
import type { MessageSummary } from "../../common/records/messages";
import { findSignInCode, looksLikeCodeMail } from "../../common/signInCode";
import { notifiableMail } from "../../core/notifiableMail";
import { type EngineContext, type EngineService, inBackground } from "../context";
import type { Feature } from "../feature";
import { idsOf } from "../mail/affectedMail";

const CODE_CLEAR_MS = 60_000;
const BODY_WAIT_MS = 4000;

/** Announces new mail. A sign-in code in it is shown at once, ready to be copied. */
export class NewMailNotifications implements EngineService {
  constructor(private readonly context: EngineContext) {}

  async onNewMail(accountId: string, messages: MessageSummary[]): Promise<void> {
    const { store, emit, deps } = this.context;
    emit("newmail", { accountId, messages });
    const settings = store.getSettings();
    const inboxes = store.listFolders(accountId).filter(({ role }) => role === "inbox");
    const mail = notifiableMail(store.getMessages(idsOf(messages)), settings, {
      accountId,
      inboxFolderIds: idsOf(inboxes),
      isBlocked: (from) => store.blocks.isBlocked(from),
    });
    // While the app is locked a code must not show in its mail's subject either.
    const findsCodes = settings.notifications.showCodes || deps.lock.isLocked();
    const codes = await Promise.all(mail.map((message) => (findsCodes ? this.signInCode(message) : null)));
    const others = mail.filter((message, at) => {
      const code = codes[at];
      if (code) this.announceCode(message, code);
      return !code;
    });
    if (others.length > 0) this.announce(others);
  }

  onLockChanged(locked: boolean): void {
    if (locked) this.context.notifier.closeSecrets();
  }

  /** Copies a code, and later clears it from the clipboard unless something else has replaced it. */
  copyCode(code: string): void {
    if (!/^[A-Za-z0-9]{4,8}$/.test(code)) return;
    const { store, emit, deps } = this.context;
    const { clipboard } = deps.desktop;
    clipboard.write(code);
    emit("code:copied", {});
    if (!store.getSettings().notifications.clearCodes) return;
    const clear = async () => {
      if ((await clipboard.read()) === code) clipboard.clear();
    };
    setTimeout(() => inBackground(clear), deps.testOverrides?.clipboardClearMs ?? CODE_CLEAR_MS).unref();
  }

  /** Only downloads the body if the mail looks likely to contain a code, and waits for it only briefly. */
  private async signInCode(message: MessageSummary): Promise<string | null> {
    const { store, workers } = this.context;
    const { id, subject, snippet } = message;
    const early = findSignInCode({ subject, text: snippet });
    if (early || !looksLikeCodeMail(subject)) return early?.code ?? null;
    if (!store.getBody(id)) {
      const download = workers.get(message.accountId)?.fetchBody(id);
      await Promise.race([download?.catch(() => {}), sleep(BODY_WAIT_MS, null, { ref: false })]);
    }
    const text = bodyText(store.getBody(id));
    return text ? (findSignInCode({ subject, text })?.code ?? null) : null;
  }

  private announceCode(message: MessageSummary, code: string): void {
    const { notifier, deps } = this.context;
    const title = this.senderOf(message);
    if (deps.lock.isLocked()) {
      notifier.show(title, this.context.translate("notify.codeHidden"), message.id);
      return;
    }
    const body = `${this.context.translate("notify.code", { code })}\n${this.context.translate("notify.clickToCopy")}`;
    notifier.show(title, body, message.id, {
      onClick: () => !deps.lock.isLocked() && this.copyCode(code),
      isSecret: true,
      action: this.context.translate("notify.copyCode"),
      // For the log of automated runs.
      code,
    });
  }

  private announce(mail: MessageSummary[]): void {
    const { notifier, store } = this.context;
    const [first] = mail as [MessageSummary];
    const subjectOf = ({ subject }: MessageSummary) => subject || this.context.translate("common.noSubject");
    const isSecret = mail.some(({ subject }) => findSignInCode({ subject, text: "" }));
    if (mail.length === 1) {
      const tab = listedTab(first.category, store.getSettings().inbox);
      const place = tab === "primary" ? "" : `${this.context.translate(`tabs.${tab}`)} · `;
      notifier.show(this.senderOf(first), place + subjectOf(first), first.id, { isSecret });
      return;
    }
    const subjects = mail.slice(0, 3).map(subjectOf).join(" · ");
    const title = this.context.translate("notify.newMany", { n: mail.length });
    notifier.show(title, subjects, first.id, { isSecret });
  }

  private senderOf({ from }: MessageSummary): string {
    return from?.name || from?.email || this.context.translate("notify.newMail");
  }
}

export function notificationsFeature(context: EngineContext) {
  const notifications = new NewMailNotifications(context);
  return {
    services: [notifications],
    requests: {
      shell: { copyCode: (code) => notifications.copyCode(code) },
    },
  } satisfies Feature;
}
