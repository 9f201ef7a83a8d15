import { parseAiCode } from "../../common/aiErrors";
import { aiSwitchOn } from "../../common/aiSwitches";
import type {
  AiBridge,
  PluginAiTool,
  PluginSummaryAnswer,
  PluginSummaryRequest,
} from "../../common/records/pluginAi";
import { nowIso } from "../../core/ids";
import { type AiContext, languageName } from "./aiContext";
import { parseSummary } from "./prompts/answers";

const OFF = "AI for plugins is turned off on the AI page.";

/** The AI interface for plug-ins. Their texts are untrusted. */
export class PluginAi implements AiBridge {
  private readonly tools = new Map<string, PluginAiTool>();

  constructor(private readonly ai: AiContext) {}

  private get isOff(): boolean {
    return !aiSwitchOn(this.ai.preferences, "pluginTools");
  }

  async requestSummary(request: PluginSummaryRequest): Promise<PluginSummaryAnswer> {
    if (this.isOff) return { ok: false, reason: OFF };
    try {
      return { ok: true, text: await this.summarize(request) };
    } catch (error) {
      return { ok: false, reason: parseAiCode((error as Error).message).text || "AI not available" };
    }
  }

  private async summarize({ pluginId, text, language, maxWords }: PluginSummaryRequest): Promise<string> {
    const message = { from: `plugin:${pluginId}`, to: "", date: nowIso(), text };
    const answer = await this.ai.ask({
      feature: "summary",
      // Local AI chooses its model by the task.
      task: "pluginSummary",
      unasked: true,
      signal: this.ai.currentRouter.automaticSummaries.signal,
      input: {
        thread: { subject: `Text from plugin ${pluginId}`, messages: [message] },
        language: language ? (languageName(language) ?? language) : this.ai.language,
      },
    });
    const { summary } = parseSummary(answer.text);
    const words = summary.split(/\s+/);
    return maxWords && words.length > maxWords ? `${words.slice(0, maxWords).join(" ")}…` : summary;
  }

  registerTool(tool: PluginAiTool): void {
    if (this.isOff) throw new Error(OFF);
    this.tools.set(`${tool.pluginId}:${tool.tool.name}`, tool);
  }

  unregisterTools(pluginId: string): void {
    for (const key of this.tools.keys()) if (key.startsWith(`${pluginId}:`)) this.tools.delete(key);
  }

  listTools = (): PluginAiTool[] => [...this.tools.values()];
}
