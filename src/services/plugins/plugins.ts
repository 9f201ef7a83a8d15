import type { Handlers } from "../../bridge/contract";
import type { EngineContext } from "../../engine/context";
import type { Feature } from "../../engine/feature";
import { readComposeFile } from "./composeFile";
import type { PluginDependencies } from "./options";
import type { PluginHost } from "./pluginHost";

export type CreatePluginHost = (context: EngineContext, neighbours: PluginDependencies) => PluginHost;

/** Third-party plug-ins. Most builds don't run them: the window checks, and then hides the feature. */
export function pluginsFeature(
  context: EngineContext,
  neighbours: PluginDependencies,
  createPluginHost?: CreatePluginHost,
) {
  const host = createPluginHost?.(context, neighbours) ?? null;
  const plugins: Partial<Handlers["plugins"]> = {
    ...host?.requests(),
    readComposeFile: (path, range) => readComposeFile(context, path, range),
  };
  const subject = { services: host ? [host] : [], requests: { plugins } } satisfies Feature;
  return { ...subject, host };
}
