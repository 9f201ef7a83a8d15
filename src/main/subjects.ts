import type { Handlers } from "../bridge/contract";
import { accountsSubject } from "../engine/accounts/accounts";
import { syncSubject } from "../engine/accounts/sync";
import { blockingSubject } from "../engine/arrivals/blocking";
import { notificationsSubject } from "../engine/arrivals/notifications";
import { rulesSubject } from "../engine/arrivals/rules";
import { sortingSubject } from "../engine/arrivals/sorting";
import type { EngineContext } from "../engine/context";
import { lettersSubject } from "../engine/letters/letters";
import { templatesSubject } from "../engine/letters/templates";
import { attachmentsSubject } from "../engine/mail/attachments";
import { bulkSubject } from "../engine/mail/bulk";
import { categoriesSubject } from "../engine/mail/categories";
import { labelsSubject } from "../engine/mail/labels";
import { messagesSubject } from "../engine/mail/messages";
import { StoredMailRenewal } from "../engine/mail/renewStored";
import { riskSubject } from "../engine/mail/risk";
import { snoozeSubject } from "../engine/mail/snooze";
import { securitySubject } from "../engine/security/security";
import { settingsSubject } from "../engine/settings";
import { joinSubjects } from "../engine/subject";
import { aiSubject } from "../services/ai/ai";
import type { LocalAiMaker } from "../services/ai/localAi";
import { cleanupSubject } from "../services/cleanup/cleanup";
import { contactsSubject } from "../services/contacts/contacts";
import { feedbackSubject } from "../services/feedback/feedback";
import { introductionSubject } from "../services/introduction/introduction";
import { type MakePluginHost, pluginsSubject } from "../services/plugins/plugins";
import { recoverySubject } from "../services/recovery/recovery";
import { reportsSubject } from "../services/reports/reports";
import { BlockFilters } from "../services/serverFilter/serverFilters";
import { trackingSubject } from "../services/tracking/tracking";
import { updatesSubject } from "../services/updates/updates";
import { appearanceSubject } from "./appearance";
import { editingSubject } from "./editing";
import { shellSubject } from "./shell";

interface OptionalParts {
  localAi?: LocalAiMaker | null;
  /** Only where plug-ins run, so that other builds don't load that code. */
  makePluginHost?: MakePluginHost;
}

/** All subjects of the program, one per line. A subject that depends on another gets it here. */
export function createSubjects(
  context: EngineContext,
  { localAi = null, makePluginHost }: OptionalParts = {},
) {
  const tracking = trackingSubject(context);
  const letters = lettersSubject(context, tracking.tracking);
  const filters = new BlockFilters(context);
  const updates = updatesSubject(context, letters.sending);
  const look = appearanceSubject(context);
  const messages = messagesSubject(context, letters);
  const ai = aiSubject(context, localAi);
  const neighbours = { ...messages.requests, ...tracking.requests, letters, ai: ai.plugins };
  const plugins = pluginsSubject(context, neighbours, makePluginHost);
  const subjects = joinSubjects(
    letters,
    attachmentsSubject(context),
    tracking,
    accountsSubject(context),
    syncSubject(context),
    settingsSubject(context),
    messages,
    bulkSubject(context, letters),
    labelsSubject(context),
    contactsSubject(context),
    templatesSubject(context),
    riskSubject(context),
    securitySubject(context, updates),
    updates,
    reportsSubject(context, updates),
    feedbackSubject(context),
    introductionSubject(context),
    shellSubject(context, { hasPlugins: plugins.host !== null }),
    editingSubject(context),
    recoverySubject(context, letters, plugins.host),
    look,
    snoozeSubject(context, letters),
    sortingSubject(context),
    // New mail passes through these in order. Mail that one of them moves away doesn't reach the next.
    blockingSubject(context, filters),
    rulesSubject(context),
    plugins,
    categoriesSubject(context),
    notificationsSubject(context),
    ai,
    { services: [filters, new StoredMailRenewal(context)] },
    cleanupSubject(context),
  );
  // Fails to compile if a request has no handler. Plug-in requests have none in most builds.
  subjects.requests satisfies Omit<Handlers, "plugins">;
  return {
    ...subjects,
    sending: letters.sending,
    scheduled: letters.scheduled,
    appearance: look.appearance,
    plugins: plugins.host,
  };
}
