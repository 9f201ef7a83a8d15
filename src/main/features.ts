import type { Handlers } from "../bridge/contract";
import { accountsFeature } from "../engine/accounts/accounts";
import { syncFeature } from "../engine/accounts/sync";
import { blockingFeature } from "../engine/arrivals/blocking";
import { notificationsFeature } from "../engine/arrivals/notifications";
import { rulesFeature } from "../engine/arrivals/rules";
import { sortingFeature } from "../engine/arrivals/sorting";
import type { EngineContext } from "../engine/context";
import { joinFeatures } from "../engine/feature";
import { lettersFeature } from "../engine/letters/letters";
import { templatesFeature } from "../engine/letters/templates";
import { attachmentsFeature } from "../engine/mail/attachments";
import { bulkFeature } from "../engine/mail/bulk";
import { categoriesFeature } from "../engine/mail/categories";
import { labelsFeature } from "../engine/mail/labels";
import { messagesFeature } from "../engine/mail/messages";
import { riskFeature } from "../engine/mail/risk";
import { snoozeFeature } from "../engine/mail/snooze";
import { StoredMailUpgrade } from "../engine/mail/upgradeStored";
import { securityFeature } from "../engine/security/security";
import { settingsFeature } from "../engine/settings";
import { aiFeature } from "../services/ai/ai";
import type { CreateLocalAi } from "../services/ai/local/localAiManager";
import { cleanupFeature } from "../services/cleanup/cleanup";
import { contactsFeature } from "../services/contacts/contacts";
import { feedbackFeature } from "../services/feedback/feedback";
import { introductionFeature } from "../services/introduction/introduction";
import { type CreatePluginHost, pluginsFeature } from "../services/plugins/plugins";
import { recoveryFeature } from "../services/recovery/recovery";
import { reportsFeature } from "../services/reports/reports";
import { BlockFilters } from "../services/serverFilter/blockFilters";
import { trackingFeature } from "../services/tracking/tracking";
import { updatesFeature } from "../services/updates/updates";
import { appearanceFeature } from "./appearance";
import { editingFeature } from "./editing";
import { shellFeature } from "./shell";

interface OptionalParts {
  createLocalAi?: CreateLocalAi | null;
  /** Only where plug-ins run, so that other builds don't load that code. */
  createPluginHost?: CreatePluginHost;
}

/** All features of the program, one per line. A feature that depends on another gets it here. */
export function createFeatures(
  context: EngineContext,
  { createLocalAi = null, createPluginHost }: OptionalParts = {},
) {
  const tracking = trackingFeature(context);
  const letters = lettersFeature(context, tracking.tracking);
  const filters = new BlockFilters(context);
  const updates = updatesFeature(context, letters.sending);
  const look = appearanceFeature(context);
  const messages = messagesFeature(context, letters);
  const ai = aiFeature(context, createLocalAi);
  const pluginDependencies = { ...messages.requests, ...tracking.requests, letters, ai: ai.pluginAi };
  const plugins = pluginsFeature(context, pluginDependencies, createPluginHost);
  const features = joinFeatures(
    letters,
    attachmentsFeature(context),
    tracking,
    accountsFeature(context),
    syncFeature(context),
    settingsFeature(context),
    messages,
    bulkFeature(context, letters),
    labelsFeature(context),
    contactsFeature(context),
    templatesFeature(context),
    riskFeature(context),
    securityFeature(context, updates),
    updates,
    // Problem reports that the user sends.
    reportsFeature(context, updates),
    // The public board of feature requests.
    feedbackFeature(context),
    introductionFeature(context),
    // What the window asks of the program around it, such as opening a link in the user's browser.
    shellFeature(context, { hasPlugins: plugins.host !== null }),
    // Spelling and the editing commands of text fields.
    editingFeature(context),
    recoveryFeature(context, letters, plugins.host),
    look,
    snoozeFeature(context, letters),
    // The first sorting of an account's mail into the inbox tabs.
    sortingFeature(context),
    // New mail passes through these in order. Mail that one of them moves away doesn't reach the next.
    blockingFeature(context, filters),
    rulesFeature(context),
    plugins,
    categoriesFeature(context),
    notificationsFeature(context),
    ai,
    { services: [filters, new StoredMailUpgrade(context)] },
    cleanupFeature(context),
  );
  // Fails to compile if a request has no handler. Plug-in requests have none in most builds.
  features.requests satisfies Omit<Handlers, "plugins">;
  return {
    ...features,
    sending: letters.sending,
    scheduled: letters.scheduled,
    unfinishedLetters: letters.unfinished,
    appearance: look.appearance,
    plugins: plugins.host,
  };
}
