import { mayRunUnasked } from "../../../common/aiSwitches";
import type { MessageSummary } from "../../../common/records/messages";
import { useStore } from "../../store/store";
import { isDraftRow } from "../../store/views";
import { passOnFocus } from "../../ui/passOnFocus";
import { useAiOn } from "../shared/useAiOn";
import { DraftReplyButton } from "./DraftReplyButton";
import { ThreadSummary } from "./ThreadSummary";

const LONG_THREAD = 3;
const LONG_MESSAGE_BYTES = 12_000;

export interface ThreadHelpProps {
  /** The conversation, oldest first. */
  thread: MessageSummary[];
  active: MessageSummary;
}

/** Worth a summary. Two messages are read as fast as what would be said about them. */
const isLongThread = (thread: readonly MessageSummary[]): boolean =>
  thread.length >= LONG_THREAD || (thread.length === 1 && thread[0]!.size > LONG_MESSAGE_BYTES);

/** What AI can do with the open conversation: say what it is about, and draft an answer. */
export function ThreadHelp({ thread: rows, active }: ThreadHelpProps) {
  const folders = useStore((state) => state.folders);
  // A draft is no mail yet, and stands there as another message each time it is saved.
  const thread = rows.filter((message) => !isDraftRow(message, folders));
  const canSummarize = useAiOn("summary");
  const ai = useStore((state) => state.settings?.ai);
  const automatic = ai?.autoSummaries === true && mayRunUnasked(ai) && isLongThread(thread);
  if (thread.length === 0) return null;
  const reply = <DraftReplyButton thread={thread} active={active} />;
  const { threadId, accountId } = active;
  const lastMessageId = thread.at(-1)!.id;
  return (
    // What still comes for one conversation is never shown over another, and the keyboard's place isn't kept for it.
    <div key={`${accountId} ${threadId}`} ref={passOnFocus}>
      {canSummarize ? (
        <ThreadSummary
          // Nor over one that has new mail.
          key={`${lastMessageId} ${automatic}`}
          openId={active.id}
          {...{ threadId, accountId, lastMessageId, automatic, reply }}
        />
      ) : (
        <div className="mx-5 mb-3 flex empty:hidden">{reply}</div>
      )}
    </div>
  );
}
