/** Keyboard actions on the text of the open conversation, wherever the focus is. */

const pane = () => document.querySelector<HTMLElement>("[data-open-mail]");

/** The pixels that stay in view from one page to the next. */
const OVERLAP = 60;

/** Scrolls the conversation like a web page. Returns false if none is open. */
export function scrollConversation(key: string, isBackward: boolean): boolean {
  const scroller = pane();
  if (!scroller) return false;
  const page = scroller.clientHeight - OVERLAP;
  if (key === "Home") scroller.scrollTop = 0;
  else if (key === "End") scroller.scrollTop = scroller.scrollHeight;
  else scroller.scrollTop += key === "PageUp" || isBackward ? -page : page;
  return true;
}

/** Selects the whole text of a message, to be copied. */
export function selectMessageText(messageId: string): void {
  const card = pane()?.querySelector(`[data-id="${CSS.escape(messageId)}"]`);
  const frame = card?.querySelector<HTMLIFrameElement>("iframe.mail-frame");
  const text = frame?.contentDocument;
  if (!text) return;
  // Copying takes the selection from the frame that has the focus.
  frame.contentWindow!.focus();
  text.getSelection()!.selectAllChildren(text.body);
}
