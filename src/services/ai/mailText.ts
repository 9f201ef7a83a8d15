import { isDraftCopy } from "../../common/draftMessageIds";
import { isConnectionError } from "../../common/errors";
import { sendingIdentity } from "../../common/identities";
import { historyInText } from "../../common/quotes/historyInText";
import type { Account } from "../../common/records/accounts";
import type { EmailAddress, MessageBody, MessageSummary } from "../../common/records/messages";
import { nextTurn } from "../../core/turns";
import type { EngineContext } from "../../engine/context";
import { messageContent } from "../../engine/mail/content";
import type { PromptThread } from "./prompts/features";
import { shownText } from "./shownText";

/** Mail as models get to read it. */

/** No prompt takes more of one message, and a message can be a hundred times longer. */
const READ_LENGTH = 100_000;
const THREAD_MESSAGES = 12;

export function addressText(address: EmailAddress | null | undefined): string {
  if (!address) return "unknown";
  return address.name ? `${address.name} <${address.email}>` : address.email;
}

export const writerOf = (account: Account): string =>
  addressText(sendingIdentity(account) ?? { name: "", email: account.email });

/** Downloads the bodies that aren't here, as far as they can be had. */
export async function fetchBodies(
  context: EngineContext,
  messages: readonly MessageSummary[],
): Promise<void> {
  for (const { id, bodyCached } of messages) {
    if (bodyCached) continue;
    const failure = await messageContent(context, id).then(
      () => null,
      (error) => error,
    );
    // Each further one would wait as long for a server that doesn't answer.
    if (failure && isConnectionError(failure)) return;
  }
}

/**
 * Encrypted mail that the program itself picks out goes to no service on the network: only who asks about that very
 * message sends it there.
 */
export const isConfidential = ({ store }: Pick<EngineContext, "store">, body: MessageBody | null): boolean =>
  store.getSettings().ai.mode !== "local" && Boolean(body?.security?.encrypted);

/** The message's text as it is here. Without its body there is only what the list shows. */
const storedText = ({ store }: EngineContext, { id, snippet }: MessageSummary): string =>
  readableText(store.getBody(id)) || snippet;

export async function textOf(context: EngineContext, message: MessageSummary): Promise<string> {
  await fetchBodies(context, [message]);
  return storedText(context, message);
}

/** What the window shows of a body: its plain version, which may say something else, only where it has no other. */
export function readableText(body: { text: string | null; html: string | null } | null | undefined): string {
  const shown = body?.html ? shownText(body.html.slice(0, 3 * READ_LENGTH)) : "";
  return shown || (body?.text?.slice(0, READ_LENGTH).trim() ?? "");
}

/** What was written anew: the text above the earlier mail that it quotes. Empty when there is none. */
export const withoutHistory = (text: string): string => text.slice(0, historyInText(text)?.cutStart).trim();

/** What the message itself says, of what is here. */
export const newText = (context: EngineContext, message: MessageSummary): string =>
  withoutHistory(storedText(context, message)) || message.snippet;

/** What the user is still writing is no mail yet, and has another id each time it is saved. */
const isUnsent = ({ store }: EngineContext, message: MessageSummary): boolean =>
  isDraftCopy(message) && store.getFolder(message.folderId)?.role === "drafts";

/** The newest messages of one account in a conversation, oldest first. */
export async function threadFor(
  context: EngineContext,
  threadId: string,
  accountId: string,
  limit = THREAD_MESSAGES,
): Promise<{ thread: PromptThread; messages: MessageSummary[] }> {
  const { store } = context;
  const info = store.getThread(threadId);
  const messages = store
    .getMessages(info?.messageIds ?? [])
    .filter((message) => message.accountId === accountId && !isUnsent(context, message))
    .slice(-limit);
  await fetchBodies(context, messages);
  const thread: PromptThread = { subject: info?.subject ?? "", messages: [] };
  for (const message of messages) {
    const text = storedText(context, message);
    thread.messages.push({
      from: addressText(message.from),
      to: message.to.map(addressText).join(", "),
      date: message.date,
      text: withoutHistory(text) || text,
    });
    await nextTurn();
  }
  return { thread, messages };
}
