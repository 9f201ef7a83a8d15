import { canAiRunAutomatically } from "../../common/aiSwitches";
import type { AiUsageRecord } from "../../common/records/ai";
import type { AiKeySettings } from "../../common/records/settings";
import type { EngineContext } from "../../engine/context";
import { codedAiError } from "./aiError";
import { AutomaticSummaries } from "./automaticSummaries";
import { GatewayToken } from "./gatewayToken";
import type { LocalAiManager } from "./local/localAiManager";
import { isLoopbackUrl } from "./loopbackUrl";
import type { AiCall } from "./prompts/features";
import { providerInfo } from "./providers/catalog";
import type { ProviderConfig } from "./providers/config";
import { NuveloGateway } from "./providers/gateway";
import { AiRouter, type RoutedCompletion } from "./router";

export const aiKeyRef = (provider: AiKeySettings["provider"]) => `ai.key.${provider}`;

/** Keeps a router that matches the current settings, keys and models. */
export class CurrentRouter {
  readonly gatewayToken: GatewayToken;
  readonly automaticSummaries = new AutomaticSummaries();
  private router: AiRouter | null = null;
  private builtFrom = "";

  constructor(
    private readonly context: EngineContext,
    private readonly local: LocalAiManager | null,
    private readonly onUsage: (usage: AiUsageRecord) => void,
  ) {
    this.gatewayToken = new GatewayToken(context, () => this.isGatewayWanted());
  }

  private get preferences() {
    return this.context.store.getSettings().ai;
  }

  isGatewayWanted(): boolean {
    const { enabled, mode, byok } = this.preferences;
    return enabled && (mode === "nuvelo" || (mode === "byok" && byok.fallbackToNuvelo));
  }

  /** Null unless the user has chosen to use a key of their own. */
  ownKeyConfig(): ProviderConfig | null {
    const { mode, byok } = this.preferences;
    if (mode !== "byok") return null;
    const { provider } = byok;
    const isCustom = provider === "custom";
    return {
      provider,
      apiKey: this.context.secrets.get(aiKeyRef(provider)) ?? undefined,
      model: byok.model || providerInfo(provider).defaultModel,
      baseUrl: isCustom ? byok.baseUrl || providerInfo(provider).defaultBaseUrl : undefined,
      embedModel: (isCustom && byok.embedModel.trim()) || undefined,
    };
  }

  /** Returns the same router until something that it was built from changes. */
  get(): AiRouter {
    const { mode, gatewayUrl, byok } = this.preferences;
    const ownKeyConfig = this.ownKeyConfig();
    const local = mode === "local" ? this.local : null;
    const token = mode === "local" ? null : this.gatewayToken.get();
    const { fallbackToNuvelo } = byok;
    const inputs = {
      mode,
      ownKey: ownKeyConfig,
      local: local?.fingerprint(),
      gatewayUrl,
      token,
      fallbackToNuvelo,
    };
    const builtFrom = JSON.stringify(inputs);
    if (!this.router || builtFrom !== this.builtFrom) {
      this.builtFrom = builtFrom;
      this.router = new AiRouter({
        local: local?.provider(),
        ownKeyConfig: ownKeyConfig ?? undefined,
        gateway: token
          ? new NuveloGateway(gatewayUrl, token, () => this.gatewayToken.onRefused(token))
          : undefined,
        fallbackToNuvelo,
        onUsage: this.onUsage,
      });
      if (!token) this.gatewayToken.ensureInBackground();
    }
    return this.router;
  }

  /** The next call gets a new router, which knows of no earlier failures. */
  invalidate(): void {
    this.builtFrom = "";
  }

  /** Waits for the gateway's registration, which may be under way or not started yet. */
  async waitForGatewayRegistration(): Promise<void> {
    if (this.preferences.mode === "nuvelo") await this.gatewayToken.ensure();
  }

  /** Every feature sends its prompts through here. */
  async ask(call: AiCall): Promise<RoutedCompletion> {
    if (call.unasked && !canAiRunAutomatically(this.preferences)) {
      throw codedAiError(
        "disabled",
        "no-provider",
        "AI is not set up yet. Choose where it runs on the AI page.",
      );
    }
    // "classify" sorts mail by priority. That runs in the background, even when the user started it.
    if (!call.unasked && call.feature !== "classify") this.automaticSummaries.cancelAll();
    await this.waitForGatewayRegistration();
    // A cloud service handles calls in parallel, so none has to be cancelled.
    return this.get().run(this.runsLocally() ? call : { ...call, signal: undefined });
  }

  private runsLocally(): boolean {
    return this.preferences.mode === "local" || isLoopbackUrl(this.ownKeyConfig()?.baseUrl ?? "");
  }
}
