import type { MessageSummary } from "../../common/records/messages";

type Answer = ReturnType<typeof mail.messages.body>;

/** The text of the message that will probably be opened next. */
let ahead: { id: string; answer: Answer } | null = null;

/** Asks for a message's text before it is opened; one that still lies on the server is not worth it. */
export function readAhead(message: MessageSummary | undefined): void {
  if (!message?.bodyCached || ahead?.id === message.id) return;
  ahead = { id: message.id, answer: mail.messages.body(message.id) };
  ahead.answer.catch(() => {});
}

/** A message's text, which may have been asked for already. */
export function readBody(id: string): Answer {
  const early = ahead?.id === id ? ahead.answer : null;
  ahead = null;
  return early?.catch(() => mail.messages.body(id)) ?? mail.messages.body(id);
}
