/** A plug-in's request to AI, checked by the plug-in host. */
export interface PluginSummaryRequest {
  pluginId: string;
  text: string;
  /** A locale or the name of a language. */
  language?: string;
  maxWords?: number;
}

export type PluginSummaryAnswer = { ok: true; text: string } | { ok: false; reason: string };

/** A tool that a plug-in offers to the assistant. */
export interface PluginAiTool {
  pluginId: string;
  tool: { name: string; description: string; parameters: unknown };
  /** Runs the plug-in's hook. */
  invoke(args: unknown): Promise<unknown>;
}

/** The only way for plug-ins to use AI. */
export interface AiBridge {
  /** Never throws. */
  requestSummary(request: PluginSummaryRequest): Promise<PluginSummaryAnswer>;
  /** Throws while AI is off for plug-ins. */
  registerTool(tool: PluginAiTool): void;
  unregisterTools(pluginId: string): void;
  listTools(): PluginAiTool[];
}
