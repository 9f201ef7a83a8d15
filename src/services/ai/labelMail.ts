import { normalizeSender } from "../../common/addresses";
import { aiSwitchOn } from "../../common/aiSwitches";
import { ownAddresses } from "../../common/identities";
import type { Account } from "../../common/records/accounts";
import type { AiLabel } from "../../common/records/ai";
import type { MessageSummary } from "../../common/records/messages";
import { chunk } from "../../core/bulk/bulkOps";
import type { AiContext } from "./aiContext";
import { AiError } from "./aiError";
import { requireAiAllowed } from "./allowed";
import { addressText, previewOf } from "./mailText";
import { parseClassify } from "./prompts/answers";
import type { AiCall, MessageToLabel } from "./prompts/features";

/** The most messages for one call of `labelMessages`. */
export const LABEL_BATCH = 20;

/** Addresses that many people get mail from. */
const BULK_SENDER = /no-?reply|newsletter|news@|digest|notifications?@|marketing|promo/i;

/** New mail is labelled automatically; existing mail only when the user starts it. */
type Origin = Pick<AiCall, "unasked">;

/**
 * Asks a model which of the messages need a reply and which can wait, and stores its labels. Messages that have a
 * label keep it. Returns how many were labelled.
 */
export async function labelMessages(
  ai: AiContext,
  account: Account,
  messages: readonly MessageSummary[],
  origin: Origin,
): Promise<number> {
  const { store, emit } = ai;
  const unlabelled = messages.filter(({ id }) => !store.ai.getLabel(id));
  if (unlabelled.length === 0 || !aiSwitchOn(ai.preferences, "priorityInbox") || ai.isClosed) return 0;
  requireAiAllowed(store, "classify", account.id);
  const inputs = unlabelled.map((message) =>
    toLabelInput(account, message, previewOf(ai.engineContext, message)),
  );
  // Small models do well on one message and badly on twenty.
  const batches = ai.preferences.mode === "local" ? chunk(inputs, 1) : [inputs];
  const labels = [];
  for (const batch of batches) labels.push(...(await askForLabels(ai, batch, origin)));
  if (labels.length === 0) throw new AiError("invalid", "The model gave no answer that names a label.");
  if (ai.isClosed) return 0;
  const count = store.ai.setLabels(labels.map((label) => ({ ...label, accountId: account.id })));
  if (count > 0) emit("ai:labels", { accountId: account.id, count });
  return count;
}

function toLabelInput(account: Account, message: MessageSummary, snippet: string): MessageToLabel {
  const own = ownAddresses([account]);
  return {
    id: message.id,
    from: addressText(message.from),
    subject: message.subject,
    snippet,
    isList: BULK_SENDER.test(message.from?.email ?? ""),
    toMe: message.to.some((address) => own.has(normalizeSender(address.email))),
  };
}

type Label = Omit<AiLabel, "accountId">;

/** One message that a provider refuses must not keep the others from being labelled. */
async function askForLabels(ai: AiContext, messages: MessageToLabel[], origin: Origin): Promise<Label[]> {
  try {
    return await classify(ai, messages, origin);
  } catch (error) {
    if (!(error instanceof AiError) || error.kind !== "content") throw error;
    if (messages.length === 1) return [];
    const labels = [];
    for (const message of messages) labels.push(...(await askForLabels(ai, [message], origin)));
    return labels;
  }
}

async function classify(ai: AiContext, messages: MessageToLabel[], { unasked }: Origin): Promise<Label[]> {
  // A local model gets one message at a time and answers with only the label.
  const oneWord = ai.preferences.mode === "local";
  const { text, model } = await ai.ask({
    feature: "classify",
    input: { messages, ...(oneWord && { oneWord }) },
    tier: "cheap",
    unasked,
  });
  const ids = messages.map(({ id }) => id);
  return parseClassify(text, ids).map(({ id, label, confidence }) => ({
    messageId: id,
    label,
    confidence,
    model,
  }));
}
