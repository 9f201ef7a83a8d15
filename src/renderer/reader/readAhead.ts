import { isDraftCopy } from "../../common/draftCopies";
import type { MessageSummary } from "../../common/records/messages";
import { sanitizeAhead } from "./html/sanitize";

type Answer = ReturnType<typeof mail.messages.body>;

/** The text of the message that will probably be opened next. */
let ahead: { id: string; answer: Answer } | null = null;

/**
 * Makes a message open faster than it could be fetched. One that still lies on the server is not worth it, and a
 * draft may be written on until then.
 */
export function readAhead(message: MessageSummary | undefined): void {
  if (!message?.bodyCached || isDraftCopy(message) || ahead?.id === message.id) return;
  const answer = mail.messages.body(message.id);
  ahead = { id: message.id, answer };
  answer.then(
    ({ body }) => body?.html && requestIdleCallback(() => sanitizeAhead(body.html!)),
    () => {},
  );
}

/** A message's text, which may have been asked for already. */
export function readBody(id: string): Answer {
  const early = ahead?.id === id ? ahead.answer : null;
  ahead = null;
  return early?.catch(() => mail.messages.body(id)) ?? mail.messages.body(id);
}
