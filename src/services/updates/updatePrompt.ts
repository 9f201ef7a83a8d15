import { importantNote } from "../../common/importantNote";
import type { UpdateStatus } from "../../common/records/updates";
import { DAY_MS, HOUR_MS } from "../../common/time";
import { nowIso } from "../../core/ids";
import type { EngineContext } from "../../engine/context";

const IMPORTANT_REMIND_MS = DAY_MS;

const NOTIFIED_VERSION_KEY = "update.notifiedVersion";
const DISMISSED_VERSION_KEY = "update.promptDismissed";
const DISMISSED_AT_KEY = "update.promptDismissedAt";

type PromptState = UpdateStatus["prompt"];

interface UpdatePromptOptions {
  isEnabled: boolean;
  remindMs: number | undefined;
  status: () => UpdateStatus;
  onChange: (prompt: PromptState) => void;
}

/** Tells the user about an update: by a notification, and by a prompt in the window, which the user can put off. */
export class UpdatePrompt {
  private reminder: NodeJS.Timeout | undefined;

  constructor(
    private readonly context: EngineContext,
    private readonly options: UpdatePromptOptions,
  ) {}

  /** The prompt's state when the program starts. */
  get initialState(): PromptState {
    const { isEnabled: enabled } = this.options;
    const dismissed = enabled ? this.context.store.getKv<string | null>(DISMISSED_VERSION_KEY, null) : null;
    return { enabled, dismissed, requested: null };
  }

  start(): void {
    const { remindMs = IMPORTANT_REMIND_MS } = this.options;
    const every = Math.min(HOUR_MS, Math.max(500, Math.floor(remindMs / 4)));
    this.reminder = setInterval(() => this.remindOfImportant(remindMs), every).unref();
  }

  stop(): void {
    clearInterval(this.reminder);
  }

  /** Notifies once per version; when the window is in front, its prompt is shown instead. */
  announce(version: string, what: "available" | "ready"): void {
    const { store, deps, notifier } = this.context;
    if (!this.options.isEnabled || store.getKv<string | null>(NOTIFIED_VERSION_KEY, null) === version) return;
    store.setKv(NOTIFIED_VERSION_KEY, version);
    if (deps.window()?.visible && deps.window()?.focused) return;
    const { important } = this.options.status();
    const kind = what === "ready" && important ? "important" : what;
    const text = (part: "title" | "body") =>
      this.context.translate(`updateToast.${kind}.${part}`, { version });
    const note = kind === "important" && importantNote(important, store.getSettings().locale);
    notifier.show(text("title"), note || text("body"), null, { onClick: () => this.showPrompt(version) });
  }

  postpone(version: string): void {
    const { store } = this.context;
    if (this.options.isEnabled) {
      store.setKv(DISMISSED_VERSION_KEY, version);
      store.setKv(DISMISSED_AT_KEY, nowIso());
    }
    this.change({ dismissed: version, requested: null });
  }

  /** An important version that the user has put off is offered again, once a day. */
  private remindOfImportant(afterMs: number): void {
    const { state, version, important, prompt } = this.options.status();
    const isOffered = state === "downloaded" || state === "available";
    if (!prompt.enabled || !isOffered || !important || !version) return;
    if (prompt.dismissed !== version || prompt.requested === version) return;
    const putOffAt = Date.parse(this.context.store.getKv(DISMISSED_AT_KEY, ""));
    if (Date.now() - putOffAt >= afterMs) this.showPrompt(version);
  }

  private showPrompt(version: string): void {
    this.change({ requested: version });
  }

  private change(part: Partial<PromptState>): void {
    this.options.onChange({ ...this.options.status().prompt, ...part });
  }
}
