import type { AccountsEvents, AccountsRequests } from "./requests/accounts";
import type { AiEvents, AiRequests } from "./requests/ai";
import type { AppearanceRequests } from "./requests/appearance";
import type { AttachmentsRequests } from "./requests/attachments";
import type { BlockingEvents, BlockingRequests } from "./requests/blocking";
import type { BulkEvents, BulkRequests } from "./requests/bulk";
import type { CalendarRequests } from "./requests/calendar";
import type { CategoriesRequests } from "./requests/categories";
import type { CleanupEvents, CleanupRequests } from "./requests/cleanup";
import type { ComposeEvents, ComposeRequests } from "./requests/compose";
import type { ContactsEvents, ContactsRequests } from "./requests/contacts";
import type { EditingEvents, EditingRequests } from "./requests/editing";
import type { FeedbackRequests } from "./requests/feedback";
import type { FoldersEvents, FoldersRequests } from "./requests/folders";
import type { IntroRequests } from "./requests/intro";
import type { LabelsEvents, LabelsRequests } from "./requests/labels";
import type { MessagesEvents, MessagesRequests } from "./requests/messages";
import type { PluginsEvents, PluginsRequests } from "./requests/plugins";
import type { RecoveryRequests } from "./requests/recovery";
import type { ReportsEvents, ReportsRequests } from "./requests/reports";
import type { RiskRequests } from "./requests/risk";
import type { RulesRequests } from "./requests/rules";
import type { SecurityEvents, SecurityRequests } from "./requests/security";
import type { SettingsRequests } from "./requests/settings";
import type { ShellEvents, ShellRequests } from "./requests/shell";
import type { SnoozeEvents, SnoozeRequests } from "./requests/snooze";
import type { SortingEvents, SortingRequests } from "./requests/sorting";
import type { SyncEvents, SyncRequests } from "./requests/sync";
import type { TemplatesRequests } from "./requests/templates";
import type { TrackingEvents, TrackingRequests } from "./requests/tracking";
import type { WhatsNewRequests } from "./requests/whatsNew";

/**
 * All requests that the window can send to the core, one group per feature. The page's `mail` object, the
 * core's handlers and the channel names (`group:method`) all derive from this table.
 */
interface Requests {
  accounts: AccountsRequests;
  folders: FoldersRequests;
  messages: MessagesRequests;
  compose: ComposeRequests;
  /** The context menu of text fields, with spelling corrections. */
  editing: EditingRequests;
  attachments: AttachmentsRequests;
  calendar: CalendarRequests;
  tracking: TrackingRequests;
  settings: SettingsRequests;
  sync: SyncRequests;
  contacts: ContactsRequests;
  /** Links, notifications, the clipboard and what this machine offers; also trusted senders. */
  shell: ShellRequests;
  snooze: SnoozeRequests;
  rules: RulesRequests;
  templates: TemplatesRequests;
  categories: CategoriesRequests;
  labels: LabelsRequests;
  bulk: BulkRequests;
  blocking: BlockingRequests;
  /** Automatic deletion of old mail in Trash and Spam. */
  cleanup: CleanupRequests;
  risk: RiskRequests;
  /** The one-time sorting of an account's existing mail into the inbox tabs. */
  sorting: SortingRequests;
  intro: IntroRequests;
  whatsNew: WhatsNewRequests;
  /** Signing and encryption, the app lock, and updates of the program. */
  security: SecurityRequests;
  ai: AiRequests;
  plugins: PluginsRequests;
  appearance: AppearanceRequests;
  /** Feature requests, and votes for them. */
  feedback: FeedbackRequests;
  /** Problem reports to the maker. */
  reports: ReportsRequests;
  recovery: RecoveryRequests;
}

/** Every event that the core sends to the window, with its payload. */
export interface EventMap
  extends AccountsEvents,
    FoldersEvents,
    MessagesEvents,
    ComposeEvents,
    EditingEvents,
    TrackingEvents,
    SyncEvents,
    ContactsEvents,
    ShellEvents,
    SnoozeEvents,
    LabelsEvents,
    BulkEvents,
    BlockingEvents,
    CleanupEvents,
    SortingEvents,
    SecurityEvents,
    AiEvents,
    PluginsEvents,
    ReportsEvents {}
export type EventName = keyof EventMap;
export type EventListeners = { [E in EventName]: (payload: EventMap[E]) => void };

export type RequestGroup = keyof Requests;
export type RequestMethod<G extends RequestGroup> = keyof Requests[G] & string;
type Args<F> = F extends (...args: infer A) => unknown ? A : never;
type Result<F> = F extends (...args: never[]) => infer R ? R : never;

export type RequestArgs<G extends RequestGroup, M extends RequestMethod<G>> = Args<Requests[G][M]>;
export type RequestResult<G extends RequestGroup, M extends RequestMethod<G>> = Result<Requests[G][M]>;

/** The type of the page's `mail` object. */
export type MailBridge = {
  [G in RequestGroup]: {
    [M in keyof Requests[G]]: (...args: Args<Requests[G][M]>) => Promise<Result<Requests[G][M]>>;
  };
} & {
  /** Subscribes to an event from the core. Returns a function that unsubscribes. */
  on<E extends EventName>(name: E, callback: (payload: EventMap[E]) => void): () => void;
};

/** The core's side of the requests: every method has exactly one handler. */
export type Handlers = {
  [G in RequestGroup]: {
    [M in keyof Requests[G]]: (
      ...args: Args<Requests[G][M]>
    ) => Result<Requests[G][M]> | Promise<Result<Requests[G][M]>>;
  };
};

/** The handlers of some features. */
export type SomeHandlers = { [G in RequestGroup]?: Partial<Handlers[G]> };

export type Emit = <E extends EventName>(name: E, payload: EventMap[E]) => void;
