import { historyInText } from "../../common/quotes/historyInText";
import type { StyleProfile } from "../../common/records/ai";
import { isTurnOver, nextTurn } from "../../core/turns";
import type { AiContext } from "./aiContext";
import { AiError } from "./aiError";
import { requireAiAllowed } from "./allowed";
import { fetchBodies, storedText } from "./mailText";
import { parseStyle } from "./prompts/answers";

/** How the user writes from each account, learned from their sent mail and used when a model writes for them. */

const SENT_MESSAGES = 40;
const SAMPLE_LENGTH_MIN = 40;
const SAMPLES_MAX = 25;
const SAMPLES_MIN = 3;
/** Larger messages are mostly attachments, and not worth downloading for their text. */
const DOWNLOAD_BYTES_MAX = 1024 * 1024;

const styleKey = (accountId: string) => `ai.style.${accountId}`;

export const getStyle = ({ store }: AiContext, accountId: string): StyleProfile | null =>
  store.getKv<StyleProfile | null>(styleKey(accountId), null);

export const clearStyle = ({ store }: AiContext, accountId: string): void =>
  store.setKv(styleKey(accountId), null);

export async function learnStyle(ai: AiContext, accountId: string): Promise<StyleProfile> {
  requireAiAllowed(ai.store, "style", accountId);
  const ids = await ai.store.listMessageIds({ accountId, role: "sent" });
  const hasAll = await downloadNewest(ai, ids);
  const samples = await sentTexts(ai, ids);
  if (samples.length < SAMPLES_MIN) {
    if (!hasAll) throw new AiError("network", "Your sent mail could not be downloaded.");
    throw new AiError(
      "invalid",
      "Not enough sent mail yet — send a few more emails from this account first.",
    );
  }
  const { text } = await ai.ask({ feature: "style", input: { samples } });
  const profile = parseStyle(text, samples.length);
  ai.store.setKv(styleKey(accountId), profile);
  return profile;
}

/** Syncing doesn't fetch the bodies of sent mail. False when some of them couldn't be downloaded. */
async function downloadNewest({ store, engineContext }: AiContext, ids: string[]): Promise<boolean> {
  const messages = store
    .getMessages(ids.slice(0, 5 * SENT_MESSAGES))
    .filter(({ size }) => size <= DOWNLOAD_BYTES_MAX)
    .slice(0, SENT_MESSAGES);
  await fetchBodies(engineContext, messages);
  return store.getMessages(messages.map(({ id }) => id)).every(({ bodyCached }) => bodyCached);
}

/** The user's own text from those of their latest letters that show how they write. */
async function sentTexts(ai: AiContext, ids: string[]): Promise<string[]> {
  const { store } = ai;
  const texts: string[] = [];
  let read = 0;
  for (const id of ids) {
    if (isTurnOver()) await nextTurn();
    const message = store.getMessage(id);
    const whole = message?.bodyCached && storedText(ai.engineContext, message, { isForLetter: true });
    if (!whole) continue;
    const text = whole.slice(0, historyInText(whole)?.cutStart).trim();
    if (text.length > SAMPLE_LENGTH_MIN) texts.push(text);
    if (++read === SENT_MESSAGES || texts.length === SAMPLES_MAX) break;
  }
  return texts;
}

/** Describes the style for a prompt; undefined while the user has turned that off. */
export function stylePrompt(ai: AiContext, accountId: string): string | undefined {
  const style = ai.preferences.writingStyle ? getStyle(ai, accountId) : null;
  if (!style) return undefined;
  const greeting = style.greeting ? ` Usual greeting: "${style.greeting}".` : "";
  const signoff = style.signoff ? ` Usual sign-off: "${style.signoff}".` : "";
  return style.profile + greeting + signoff;
}
