import { Refusal } from "../common/codedError";

/** Throws for plug-in requests in a build without plug-ins, except for those that still have a handler. */
export function refuseWithoutPlugins(channel: string, { plugins }: { plugins: object }): void {
  const [group, method = ""] = channel.split(":");
  if (group === "plugins" && !Object.hasOwn(plugins, method)) throw new Refusal("plugins-unavailable");
}
