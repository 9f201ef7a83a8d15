import type { MailView } from "../../store/state";
import { useStore } from "../../store/store";

/** Opens a message in the list that contains it. The list keeps the open message, however far down it is. */
export function openInList(view: MailView, messageId: string): void {
  const { setView, setActive } = useStore.getState();
  setView(view);
  setActive(messageId);
}
