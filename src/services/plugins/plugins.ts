import type { Handlers } from "../../bridge/contract";
import type { EngineContext } from "../../engine/context";
import type { Feature } from "../../engine/feature";
import { readComposeFile } from "./composeFile";
import type { PluginDependencies } from "./options";
import type { PluginHost } from "./pluginHost";

export type CreatePluginHost = (context: EngineContext, dependencies: PluginDependencies) => PluginHost;

/** Third-party plug-ins. Most builds don't run them: the window checks, and then hides the feature. */
export function pluginsFeature(
  context: EngineContext,
  dependencies: PluginDependencies,
  createPluginHost?: CreatePluginHost,
) {
  const host = createPluginHost?.(context, dependencies) ?? null;
  const plugins: Partial<Handlers["plugins"]> = {
    ...host?.requests(),
    // An attachment or picture of a draft.
    readComposeFile: (path, range) => readComposeFile(context, path, range),
  };
  const feature = { services: host ? [host] : [], requests: { plugins } } satisfies Feature;
  return { ...feature, host };
}
