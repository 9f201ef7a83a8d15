import type {
  ActionItems,
  AiStatusView,
  AiSummary,
  AiTestResult,
  AiTextResult,
  AiTranslation,
  AskAnswer,
  DraftRequest,
  FollowUp,
  IndexStatus,
  InviteRequest,
  ProviderCatalogEntry,
  RewriteRequest,
  SearchSpec,
  SortStatus,
  StyleProfile,
  SummaryOptions,
  TranslateRequest,
} from "../../common/records/ai";
import type { Draft } from "../../common/records/drafts";
import type { AiRuntimeView, OllamaStatus } from "../../common/records/localAi";
import type { MessageSummary } from "../../common/records/messages";
import type { AiKeySettings } from "../../common/records/settings";

export interface AiRequests {
  /** Whether AI can answer now, which keys are stored, and the state of the inbox index. */
  status(): AiStatusView;
  catalog(): ProviderCatalogEntry[];
  setKey(provider: AiKeySettings["provider"], key: string): void;
  clearKey(provider: AiKeySettings["provider"]): void;
  listModels(provider: AiKeySettings["provider"], baseUrl?: string): string[];
  test(): AiTestResult;
  summaryCached(threadId: string, accountId: string): AiSummary | null;
  summarize(threadId: string, accountId: string, options?: SummaryOptions): AiSummary;
  draft(input: DraftRequest): AiTextResult;
  rewrite(input: RewriteRequest): AiTextResult;
  translate(input: TranslateRequest): AiTranslation;
  /** Tracked mail that should have been answered by now. `followUpAct` hides one of them, or shows it again. */
  followUps(): FollowUp[];
  followUpAct(trackedId: string, action: "restore" | "dismiss" | "snooze", until?: string): void;
  parseSearch(query: string): SearchSpec;
  runSearch(spec: SearchSpec, accountId?: string): MessageSummary[];
  ask(question: string, accountId?: string): AskAnswer;
  indexStart(accountId?: string): IndexStatus;
  indexStop(): IndexStatus;
  indexStatus(): IndexStatus;
  indexDelete(): IndexStatus;
  indexRebuild(): IndexStatus;
  /** Adds priority labels to the mail that is already in the inbox. */
  sortStart(accountId?: string): SortStatus;
  sortStop(): SortStatus;
  sortStatus(): SortStatus;
  extractActions(messageId: string): ActionItems;
  createInvite(input: InviteRequest): Draft;
  styleBuild(accountId: string): StyleProfile;
  styleGet(accountId: string): StyleProfile | null;
  styleClear(accountId: string): void;
  /** For the AI page: where AI runs, the local models and their downloads, and the latest call. */
  runtime(): AiRuntimeView;
  modelDownload(id: string): void;
  /** Downloads the small chat model and the search model; "full" adds the larger chat model. */
  modelSetup(kind: "fast" | "full"): void;
  modelPause(id: string): void;
  modelCancel(id: string): void;
  modelDelete(id: string): void;
  engineStop(): void;
  openModelFolder(): void;
  detectOllama(): OllamaStatus;
}

export interface AiEvents {
  /** Mail has been given priority labels, which are separate from the user's own labels. */
  "ai:labels": { accountId: string; count: number };
  "ai:index": IndexStatus;
  /** The core has turned the index off, because mail would have gone to a new service. */
  "ai:indexTurnedOff": Record<string, never>;
  "ai:sort": SortStatus;
  "ai:runtime": Record<string, never>;
}
