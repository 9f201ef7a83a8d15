/**
 * The `nuvelo` global that a plug-in's pages and scripts use. Every call goes to Nuvelo Mail and returns a
 * promise; a refused call rejects with a `nuvelo.PluginError`. A recent click is one that the user has made in the
 * plug-in in the last 5 seconds, and after which they haven't gone on elsewhere; running one of its commands counts,
 * too.
 */

interface NuveloAddress {
  /** Empty when the mail gives no name. */
  name: string;
  email: string;
}

interface NuveloMessageMeta {
  id: string;
  accountId: string;
  folderId: string;
  threadId: string;
  subject: string;
  from: NuveloAddress | null;
  to: NuveloAddress[];
  cc: NuveloAddress[];
  /** ISO 8601. */
  date: string;
  /** The beginning of the text. Empty without `mail.content`, except for the open message. */
  snippet: string;
  flags: { seen: boolean; flagged: boolean; answered: boolean };
  hasAttachments: boolean;
  /** The inbox tab; null outside the inbox. */
  category: string | null;
}

interface NuveloMessage extends NuveloMessageMeta {
  text: string | null;
  html: string | null;
  headers: Record<string, string>;
  attachments: { id: string; filename: string; mimeType: string; size: number; isInline: boolean }[];
}

interface NuveloDraft {
  id: string;
  accountId: string;
  from: string;
  to: NuveloAddress[];
  cc: NuveloAddress[];
  bcc: NuveloAddress[];
  subject: string;
  html: string;
  text: string;
  attachments: { filename: string; mimeType: string }[];
  inReplyTo: string | null;
}

interface NuveloFile {
  filename: string;
  mimeType: string;
  base64: string;
}

interface NuveloDraftAttachment {
  index: number;
  filename: string;
  mimeType: string;
  size: number;
}

interface NuveloReadStatus {
  email: string;
  status: string;
  confidence: string;
  /** When `status` was reached; null for "delivered". */
  bestEventAt: string | null;
}

interface NuveloHostInfo {
  pluginId: string;
  hostApiVersion: string;
  /** The permissions that are currently granted. */
  granted: string[];
  locale: string;
  theme: "light" | "dark";
  appVersion?: string;
}

interface NuveloCommand {
  /** The id from `extensionPoints.commands` or `ui.registerCommand`. */
  command: string;
  context: {
    source: "palette" | "composeToolbar" | "messageToolbar" | "messageAction" | "sizeDialog" | (string & {});
    messageId?: string;
    draftId?: string;
  };
}

/** Selects the composer; defaults to the one that was opened last. */
interface NuveloOnDraft {
  draftId?: string;
}

interface NuveloSignIn {
  url: string;
  /** The window closes when the sign-in leads here; the address is never loaded. */
  redirectUri: string;
  timeoutMs?: number;
}
type NuveloSignInResult =
  { ok: true; url: string } | { ok: false; reason: "timeout" | "load-failed" | "cancelled" };

/** Unsubscribes the callback. */
type NuveloStop = () => void;
type NuveloAnswer<T> = T | null | undefined | Promise<T | null | undefined>;

interface Nuvelo {
  apiVersion: string;
  sdkVersion: string;
  PluginError: new (
    code: number,
    message: string,
    data?: unknown,
  ) => Error & { code: number; data?: unknown };
  ErrorCodes: Record<
    | "PERMISSION_DENIED"
    | "DOMAIN_NOT_ALLOWED"
    | "PLUGIN_DISABLED"
    | "TIMEOUT"
    | "NOT_AVAILABLE"
    | "NO_CONTEXT",
    number
  >;
  /** Wraps a function whose name is going away; its first call warns on the console. */
  deprecated<A extends unknown[], R>(
    oldName: string,
    since: string,
    replacement: string,
    fn: (...args: A) => R,
  ): (...args: A) => R;

  mail: {
    /** Needs `message.current`. */
    getCurrentMessage(): Promise<NuveloMessage | null>;
    /** Needs `mail.metadata`. */
    listMessages(query?: {
      limit?: number;
      accountId?: string;
      from?: string;
      since?: string;
      threadId?: string;
      /** As in the search box. Without `mail.content`, only the subject and the people are searched. */
      query?: string;
    }): Promise<NuveloMessageMeta[]>;
    /** Needs `mail.content`. */
    getMessage(id: string): Promise<NuveloMessage | null>;
    /** Needs `message.current`, and `mail.content` for any message other than the open one. */
    getAttachment(
      attachmentId: string,
      options?: { messageId?: string },
    ): Promise<NuveloFile & { id: string; size: number }>;
    /** Unsubscribes from the mailing list of the open message. Needs `mail.unsubscribe` and a recent click. */
    unsubscribe(options?: { prefer?: "one-click" | "link" | "mailto" }): Promise<{
      method: "one-click" | "link" | "mailto" | "none";
      ok: boolean;
      status?: number;
      host?: string;
    }>;
  };

  /** Needs `compose.modify`. */
  compose: {
    insertText(text: string, options?: NuveloOnDraft): Promise<null>;
    insertHtml(html: string, options?: NuveloOnDraft): Promise<null>;
    getDraft(options?: NuveloOnDraft): Promise<NuveloDraft>;
    setSubject(subject: string, options?: NuveloOnDraft): Promise<null>;
    addAttachment(file: NuveloFile, options?: NuveloOnDraft): Promise<null>;
    listAttachments(options?: NuveloOnDraft): Promise<(NuveloDraftAttachment & { isInline: boolean })[]>;
    /** With `offset` or `length`, only a part of at most 8 MiB. */
    readAttachment(
      index: number,
      options?: NuveloOnDraft & { offset?: number; length?: number },
    ): Promise<NuveloDraftAttachment & { base64: string; offset?: number }>;
    removeAttachment(index: number, options?: NuveloOnDraft): Promise<null>;
    replaceAttachment(index: number, file: NuveloFile, options?: NuveloOnDraft): Promise<null>;
    /** Opens a new draft, minimised unless there was a recent click. Only the user sends it. */
    open(request: {
      to?: string | string[];
      cc?: string | string[];
      subject?: string;
      text?: string;
      html?: string;
      accountId?: string;
    }): Promise<{ draftId: string }>;
    sizeLimit(options?: NuveloOnDraft): Promise<{ bytes: number; source: string } | null>;
  };

  /** Needs `labels.modify`. */
  labels: {
    flag(messageIds: string[], flags: { seen?: boolean; flagged?: boolean }): Promise<null>;
    move(
      messageIds: string[],
      target: { role: "archive" | "trash" | "spam" | "inbox" } | { folderId: string },
    ): Promise<null>;
    /** Moves to the folder of that name. */
    apply(messageIds: string[], label: string): Promise<null>;
  };

  /** Needs `tracking.read`. */
  tracking: {
    getStatus(
      messageId: string,
    ): Promise<{ messageId: string; sentAt: string; recipients: NuveloReadStatus[] } | null>;
    listSent(options?: { since?: string; limit?: number }): Promise<
      {
        messageId: string;
        accountId: string;
        subject: string;
        sentAt: string;
        recipients: (NuveloReadStatus & { clicks: { at: string; url: string | null }[] })[];
      }[]
    >;
  };

  ui: {
    /** Needs a recent click. */
    showSidebar(): Promise<null>;
    showToast(text: string): Promise<null>;
    /** Needs a recent click. Resolves when the dialog closes, so a command that awaits it may time out. */
    openDialog(options: { entry: string; title?: string; width?: number; height?: number }): Promise<null>;
    closeDialog(): Promise<{ closed: boolean }>;
    registerCommand(command: { id: string; title: string }): Promise<null>;
    /** Needs a recent click. */
    saveFile(
      file: { filename: string } & ({ text: string } | { base64: string }),
    ): Promise<{ saved: false } | { saved: true; filename: string }>;
    /** Only addresses within `allowedDomains`. */
    openExternal(url: string): Promise<null>;
    /** Needs `notifications`. */
    notify(title: string, body?: string): Promise<null>;
  };

  auth: {
    /** Needs `auth.signIn` and a recent click. */
    signIn(request: NuveloSignIn): Promise<NuveloSignInResult>;
    createPkce(): Promise<{ verifier: string; challenge: string; method: "S256" }>;
  };

  account: {
    /** Needs `account.kestro` and a recent click. */
    authorize(request: NuveloSignIn): Promise<NuveloSignInResult>;
  };

  /** Protected strings that stay on this computer. */
  secrets: {
    get(key: string): Promise<string | null>;
    set(key: string, value: string): Promise<null>;
    delete(key: string): Promise<null>;
  };

  /** JSON values. Those named in `syncStorage` follow the user to other computers. */
  storage: {
    // biome-ignore lint/suspicious/noExplicitAny: plain JavaScript can't say what it expects.
    get<T = any>(key: string): Promise<T | null>;
    set(key: string, value: unknown): Promise<null>;
    delete(key: string): Promise<null>;
    keys(): Promise<string[]>;
    /** @deprecated Use `delete`. */
    remove(key: string): Promise<null>;
  };

  /** Needs `ai.use`. */
  ai: {
    /** Ten a minute. Further ones reject with `data.retryAfterSeconds`. */
    requestSummary(
      text: string,
      options?: { language?: string; maxWords?: number },
    ): Promise<{ ok: true; text: string } | { ok: false; reason: string }>;
    registerTool<A = unknown>(
      tool: { name: string; description: string; parameters?: unknown },
      invoke: (args: A) => unknown,
    ): Promise<void>;
  };

  host: {
    /** Only hosts within `allowedDomains`. Redirects are returned, not followed. */
    fetch(
      url: string,
      init?: {
        method?: string;
        headers?: Record<string, string>;
        body?: unknown;
        bodyBase64?: string;
        timeoutMs?: number;
      },
    ): Promise<{
      ok: boolean;
      status: number;
      headers: Record<string, string>;
      text(): Promise<string>;
      // biome-ignore lint/suspicious/noExplicitAny: plain JavaScript can't say what it expects.
      json<T = any>(): Promise<T>;
    }>;
    info(): Promise<NuveloHostInfo>;
    reportError(message: string): Promise<null>;
    /** Resolves when this page's handshake with Nuvelo Mail is complete. */
    ready(): Promise<NuveloHostInfo>;
  };

  events: {
    /**
     * Null when the reading pane was emptied. A page that has just opened asks `mail.getCurrentMessage` first. Needs
     * `message.current`.
     */
    onMessageOpened(callback: (message: NuveloMessageMeta | null) => void): NuveloStop;
    /** In the background script only. Needs `mail.metadata`. */
    onNewMail(callback: (messages: NuveloMessageMeta[]) => void): NuveloStop;
    /** The user has granted or withdrawn a permission. */
    onContextChanged(callback: (info: NuveloHostInfo) => void): NuveloStop;
    /** Answer within 5 seconds. Needs `compose.modify`. */
    onBeforeSend(handler: (draft: NuveloDraft) => NuveloAnswer<{ allow: boolean; reason?: string }>): void;
    /** Answer within 30 seconds. */
    onCommand(handler: (command: NuveloCommand) => unknown): void;
    /** Answer within a minute. Needs `schedule`. */
    onSchedule(handler: (schedule: { id: string; lastRunAt: string | null }) => unknown): void;
    /** Receives the whole outgoing message in base64. Answer within 30 seconds. Needs `compose.mime`. */
    onSendMime(
      handler: (message: {
        raw: string;
        envelope: { from: string; to: string[] };
        draft: NuveloDraft;
      }) => NuveloAnswer<{ raw?: string | null }>,
    ): void;
  };

  i18n: {
    locale(): string;
    pick<T>(texts: { en: T; th?: T }): T;
  };
}

declare const nuvelo: Nuvelo;
interface Window {
  nuvelo: Nuvelo;
}
