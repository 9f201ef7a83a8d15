import { isAiAllowed } from "../../common/aiAllowed";
import { aiSwitchOn } from "../../common/aiSwitches";
import type { Account } from "../../common/records/accounts";
import type { MailDb } from "../../core/mailDb";
import { AiError } from "./aiError";
import type { AiFeature } from "./prompts/features";

const SWITCHES = {
  summary: "summary",
  draft: "draft",
  rewrite: "rewrite",
  translate: "translate",
  classify: "priorityInbox",
  nlSearch: "nlSearch",
  askInbox: "askInbox",
  // Finds the tasks, deadlines and meetings in a message.
  actions: "actions",
  style: "writingStyle",
} as const satisfies Partial<Record<AiFeature, string>>;

export const aiAllowedAccounts = (store: MailDb, accountId?: string): Account[] => {
  const settings = store.getSettings();
  return store
    .listAccounts()
    .filter((account) => (accountId ?? account.id) === account.id && isAiAllowed(settings, account));
};

/** Call this before every request to a model; `accountId` is the account whose mail it contains. */
export function requireAiAllowed(
  store: MailDb,
  feature: keyof typeof SWITCHES,
  accountId?: string,
  { checkSwitch = true } = {},
): void {
  const settings = store.getSettings();
  const refuse = (message: string) => {
    throw new AiError("disabled", message);
  };
  if (!settings.ai.enabled) refuse("AI features are turned off on the AI page.");
  if (checkSwitch && !aiSwitchOn(settings.ai, SWITCHES[feature])) {
    refuse(`This AI feature (${feature}) is turned off on the AI page.`);
  }
  const account = accountId === undefined ? null : store.getAccount(accountId);
  if (account && !isAiAllowed(settings, account)) {
    refuse(`AI is off for ${account.email} (AI page → AI features and accounts).`);
  }
}
