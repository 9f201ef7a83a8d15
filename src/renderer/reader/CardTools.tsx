import type { MessageSummary } from "../../common/records/messages";
import { ActionButtons, MoreActions } from "../actions/ActionButtons";
import { ACTIONS } from "../actions/mailActions";
import { useStore } from "../store/store";
import { messageRole } from "../store/views";
import { useFocusListOnUnmount } from "../ui/useFocusListOnUnmount";

const TOOLS = [ACTIONS.reply, ACTIONS.replyAll, ACTIONS.forward, ACTIONS.star, ACTIONS.trash];

/** The tools of a further open message: the toolbar and the keys act on the one that was opened in the list. */
export function CardTools({ message }: { message: MessageSummary }) {
  useFocusListOnUnmount();
  const role = useStore(({ folders }) => messageRole(message, folders));
  const ids = [message.id];
  return (
    <div className="flex border-t px-3 py-0.5">
      <ActionButtons actions={TOOLS} target={{ ids, role, isStarred: message.flags.flagged }} />
      <MoreActions ids={ids} message={message} />
    </div>
  );
}
