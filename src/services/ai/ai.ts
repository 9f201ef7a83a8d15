import { mkdirSync } from "node:fs";
import type { Handlers } from "../../bridge/contract";
import type { AiUsageRecord } from "../../common/records/ai";
import type { LastAiRequest } from "../../common/records/localAi";
import type { MessageSummary } from "../../common/records/messages";
import type { AppSettings } from "../../common/records/settings";
import { nowIso } from "../../core/ids";
import type { EngineContext, EngineService } from "../../engine/context";
import type { Feature } from "../../engine/feature";
import { createInvite, extractActions } from "./actions";
import { AiContext } from "./aiContext";
import { CurrentRouter } from "./currentRouter";
import { followUpAct, followUps } from "./followUps";
import { InboxIndex } from "./inboxIndex/inboxIndex";
import { recordConsent } from "./inboxIndex/indexConsent";
import type { CreateLocalAi, LocalAiManager } from "./local/localAiManager";
import { PluginAi } from "./pluginAi";
import { PriorityInbox } from "./priority";
import { listModels, setKey, testConnection } from "./providerSetup";
import { PROVIDERS } from "./providers/catalog";
import { askInbox } from "./questions";
import { parseSearch, runSearch } from "./search";
import { aiRuntime, aiStatus, createHealthCache } from "./status";
import { draft, rewrite, summarize, translate } from "./threadHelp";
import { clearStyle, getStyle, learnStyle } from "./writingStyle";

/** How long the inbox index waits after the start, after new mail, and after its model was installed. */
const START_MS = 20_000;
const NEW_MAIL_MS = 8000;
const NEW_EMBEDDER_MS = 1000;
/** Downloads and calls change the AI page's status many times a second. */
const STATUS_UPDATE_MS = 300;

/** The AI service's interface to the rest of the program. Each feature has its own file in this folder. */
class Ai implements EngineService {
  readonly pluginAi: PluginAi;
  private readonly ai: AiContext;
  private readonly index: InboxIndex;
  private readonly priority: PriorityInbox;
  private readonly cloudHealthCache = createHealthCache();
  private lastRequest: LastAiRequest | null = null;
  private statusTimer: NodeJS.Timeout | undefined;
  private hadEmbedder = false;

  constructor(context: EngineContext, createLocalAi: CreateLocalAi | null) {
    const local = createLocalAi?.(() => this.scheduleStatusUpdate()) ?? null;
    const recordUsage = (usage: AiUsageRecord) => this.recordUsage(usage);
    this.ai = new AiContext(context, local, new CurrentRouter(context, local, recordUsage), recordUsage);
    this.index = new InboxIndex(this.ai);
    this.priority = new PriorityInbox(this.ai);
    this.pluginAi = new PluginAi(this.ai);
  }

  start(): void {
    this.ai.currentRouter.gatewayToken.ensureInBackground();
    this.index.turnOffIfSourceChanged();
    if (this.index.isOn) this.index.scheduleBuild(START_MS);
  }

  wake(): void {
    this.ai.currentRouter.gatewayToken.ensureInBackground();
  }

  async stop(): Promise<void> {
    this.ai.isClosed = true;
    clearTimeout(this.statusTimer);
    this.ai.currentRouter.gatewayToken.stop();
    this.index.close();
    this.priority.cancelAll();
    await this.ai.local?.stop();
  }

  onNewMail(accountId: string, messages: MessageSummary[]): void {
    this.priority.onNewMail(accountId, messages);
    if (this.index.isOn) this.index.scheduleBuild(NEW_MAIL_MS);
  }

  onAccountRemoved(accountId: string): void {
    clearStyle(this.ai, accountId);
  }

  /** Stops whatever the new settings turn off. */
  onSettingsChanged({ ai: { enabled, mode, gatewayUrl, index } }: AppSettings, before: AppSettings): void {
    if (gatewayUrl !== before.ai.gatewayUrl) this.ai.currentRouter.gatewayToken.deleteToken();
    this.ai.currentRouter.invalidate();
    if (index.enabled && !before.ai.index.enabled) recordConsent(this.ai);
    this.index.turnOffIfSourceChanged();
    if ((!enabled || mode !== "local") && !this.index.isBuilding) this.ai.local?.engine.stop();
    if (!this.priority.isOn) this.priority.cancelAll();
    if (!this.index.isOn) this.index.stop();
    this.ai.currentRouter.gatewayToken.ensureInBackground();
  }

  private recordUsage(usage: AiUsageRecord): void {
    if (this.ai.isClosed) return;
    const { latencyMs, ok, provider, model, feature } = usage;
    this.lastRequest = { at: nowIso(), latencyMs, ok, provider, model, feature };
    this.scheduleStatusUpdate();
    try {
      this.ai.store.ai.recordUsage(usage);
    } catch (error) {
      console.error("[ai] a call could not be noted:", error);
    }
  }

  /** Reports a change to the AI page's status: downloads, the engine or the latest call. */
  private scheduleStatusUpdate(): void {
    if (this.ai.isClosed) return;
    this.statusTimer ??= setTimeout(() => {
      this.statusTimer = undefined;
      this.ai.emit("ai:runtime", {});
      this.index.turnOffIfSourceChanged();
      const hasEmbedder = Boolean(this.ai.local?.embedder());
      if (hasEmbedder && !this.hadEmbedder && this.index.isOn && !this.index.isBuilding) {
        this.index.scheduleBuild(NEW_EMBEDDER_MS);
      }
      this.hadEmbedder = hasEmbedder;
    }, STATUS_UPDATE_MS).unref();
  }

  private get requireLocal(): LocalAiManager {
    if (!this.ai.local) throw new Error("Local AI is not available in this build.");
    return this.ai.local;
  }

  requests(): Handlers["ai"] {
    const { ai, index } = this;
    const { prioritySorting } = this.priority;
    return {
      status: () => aiStatus(ai, index),
      runtime: async () => aiRuntime(ai, this.requireLocal, this.cloudHealthCache, this.lastRequest),
      catalog: () => structuredClone(PROVIDERS) as (typeof PROVIDERS)[number][],
      setKey: (provider, key) => setKey(ai, provider, key),
      clearKey: (provider) => setKey(ai, provider, ""),
      listModels: (provider, baseUrl) => listModels(ai, provider, baseUrl),
      test: () => testConnection(ai),

      summaryCached: (threadId, accountId) => ai.store.ai.getSummary(threadId, accountId),
      summarize: (threadId, accountId, options) => summarize(ai, threadId, accountId, options),
      draft: (input) => draft(ai, input),
      rewrite: (input) => rewrite(ai, input),
      translate: (input) => translate(ai, input),
      extractActions: (messageId) => extractActions(ai, messageId),
      createInvite: (input) => createInvite(ai, input),
      followUps: () => followUps(ai),
      followUpAct: (trackedId, action, until) => followUpAct(ai, trackedId, action, until),
      styleBuild: (accountId) => learnStyle(ai, accountId),
      styleGet: (accountId) => getStyle(ai, accountId),
      styleClear: (accountId) => clearStyle(ai, accountId),

      parseSearch: (query) => parseSearch(ai, query),
      runSearch: (spec, accountId) => runSearch(ai, index, spec, accountId),
      ask: (question, accountId) => askInbox(ai, index, question, accountId),
      indexStart: (accountId) => index.start(accountId),
      indexStop: () => index.stop(),
      indexStatus: () => index.status(),
      indexDelete: () => index.delete(),
      indexRebuild: () => index.rebuild(),
      sortStart: (accountId) => prioritySorting.start(accountId),
      sortStop: () => {
        prioritySorting.stop();
        return prioritySorting.status();
      },
      sortStatus: () => prioritySorting.status(),

      modelDownload: (id) => this.requireLocal.download(id),
      modelSetup: (kind) => this.requireLocal.downloadModelSet(kind === "full" ? "full" : "fast"),
      modelPause: (id) => this.requireLocal.pause(id),
      modelCancel: (id) => this.requireLocal.cancel(id),
      modelDelete: async (id) => {
        await this.requireLocal.remove(id);
        ai.currentRouter.invalidate();
      },
      engineStop: () => this.requireLocal.engine.stop(),
      // `true` asks the server again, even if its last status is recent.
      detectOllama: async () => this.requireLocal.ollama(true),
      openModelFolder: async () => {
        mkdirSync(this.requireLocal.modelsDir, { recursive: true });
        const refusal = await ai.engineContext.deps.desktop.openPath(this.requireLocal.modelsDir);
        if (refusal) throw new Error(refusal);
      },
    };
  }
}

/** `createLocalAi` creates the part that runs models on this computer; `pluginAi` is the interface for plug-ins. */
export function aiFeature(context: EngineContext, createLocalAi: CreateLocalAi | null = null) {
  const ai = new Ai(context, createLocalAi);
  const feature = { services: [ai], requests: { ai: ai.requests() } } satisfies Feature;
  return { ...feature, pluginAi: ai.pluginAi };
}
