import type { EngineContext } from "../../../engine/context";
import type { PluginAccount } from "../account/account";
import type { PluginFailures } from "../host/failures";
import type { Hooks } from "../host/hooks";
import type { InstalledPlugins } from "../host/installed";
import type { PluginDependencies, PluginSettings } from "../options";
import { parseTestServers } from "../testServers";
import { aiMethods } from "./ai";
import { Broker } from "./broker";
import { composeMethods } from "./compose";
import { DesktopActions } from "./desktopActions";
import { hostMethods } from "./host";
import { labelsMethods } from "./labels";
import { mailMethods } from "./mail";
import { secretsMethods } from "./secrets";
import { signInMethods } from "./signIn";
import { storageMethods } from "./storage";
import { trackingMethods } from "./tracking";
import { uiMethods } from "./ui";

interface ApiServices {
  installed: InstalledPlugins;
  hooks: Hooks;
  failures: PluginFailures;
  account: PluginAccount;
  onValueChanged(pluginId: string, key: string): void;
}

/** Everything that plug-ins may call, group by group. */
export function createBroker(
  context: EngineContext,
  settings: PluginSettings,
  dependencies: PluginDependencies,
  services: ApiServices,
): Broker {
  const { store, secrets, deps } = context;
  const { installed, hooks, failures, account, onValueChanged } = services;
  // Only automated tests set these.
  const { testServers, allowLoopbackUnsubscribe = false } = settings;
  const desktopActions = new DesktopActions(context, settings);

  return new Broker(
    hostMethods(installed, failures, testServers ? parseTestServers(testServers) : null),
    storageMethods(store, onValueChanged),
    secretsMethods(secrets),
    mailMethods(context, desktopActions, allowLoopbackUnsubscribe),
    labelsMethods(store, dependencies),
    trackingMethods(dependencies),
    composeMethods,
    uiMethods(desktopActions, (command) => installed.addCommand(command)),
    aiMethods(dependencies.ai, hooks),
    signInMethods(deps.desktop, account),
  );
}
