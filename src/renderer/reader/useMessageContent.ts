import { useCallback, useEffect, useRef, useState } from "react";
import type { Attachment, MessageBody, MessageSummary } from "../../common/records/messages";
import type { RiskAssessment } from "../../common/records/risk";
import type { TrackedMessage } from "../../common/records/tracking";
import { explainServerError } from "../store/explainError";
import { type Store, useStore } from "../store/store";
import { inlinePictures } from "./dataUrls";
import { readAhead, readEarly } from "./readAhead";

export interface MessageContent {
  body: MessageBody | null;
  attachments: Attachment[];
  /** The data URLs of the mail's inline pictures, by content id. */
  pictures: ReadonlyMap<string, string>;
  tracked: TrackedMessage | null;
  /** The risk assessed with the body, which the message's row in the list may not show yet. */
  risk: RiskAssessment | null;
  loading: boolean;
  error: string | null;
}

const NOTHING: MessageContent = {
  body: null,
  attachments: [],
  pictures: new Map(),
  tracked: null,
  risk: null,
  loading: false,
  error: null,
};

/** Loads a message's body while its card is open, and marks the message read once it is there. */
export function useMessageContent(
  message: MessageSummary,
  open: boolean,
): MessageContent & { reload: () => void; showFormatting: () => void } {
  const { id } = message;
  const unread = useRef(false);
  unread.current = !message.flags.seen;
  const [content, setContent] = useState(NOTHING);
  const isNew = open && content === NOTHING;
  const ready = isNew ? readEarly(id)?.content : undefined;
  if (ready) setContent({ ...NOTHING, ...ready });
  const [round, setRound] = useState({ count: 0, withHeavyFormatting: false });

  // Depends only on the id, since a message's record is replaced whenever its folder changes.
  useEffect(() => {
    if (!open) {
      read.delete(id);
      return;
    }
    let current = true;
    const add = (part: Partial<MessageContent>) => {
      if (current) setContent((before) => ({ ...before, ...part }));
    };
    const load = async () => {
      add({ loading: true, error: null });
      const { body, attachments, risk = null } = await mail.messages.body(id, round.withHeavyFormatting);
      if (!current) return;
      add({ body, attachments, risk });
      followOpening(id, unread.current);
      const pictures = await inlinePictures(attachments, () => current);
      if (pictures.size > 0) add({ pictures });
    };
    const early = round.count === 0 ? readEarly(id)?.content : undefined;
    if (early) {
      setContent((before) => (before.body === early.body ? before : { ...NOTHING, ...early }));
      followOpening(id, unread.current);
    } else {
      load().then(
        () => add({ loading: false }),
        (error) => add({ loading: false, error: explainServerError(error) }),
      );
    }
    mail.tracking.forMessage(id).then(
      (tracked) => add({ tracked }),
      () => add({ tracked: null }),
    );
    return () => {
      current = false;
    };
  }, [id, open, round]);

  const reload = useCallback(() => setRound((last) => ({ ...last, count: last.count + 1 })), []);
  const showFormatting = () => setRound(({ count }) => ({ count: count + 1, withHeavyFormatting: true }));
  useEffect(
    () => mail.on("messages:plainOnly", (message) => open && message.id === id && reload()),
    [id, open, reload],
  );
  const { accountId } = message;
  const failed = content.error !== null;
  useEffect(() => {
    if (!failed) return;
    // A failed load is retried as soon as the server responds or the app is unlocked.
    const lastSync = ({ syncStatus }: Store) => syncStatus[accountId]?.lastSyncAt;
    return useStore.subscribe((now, before) => {
      const isUnlocked = before.locked && !now.locked;
      if (isUnlocked || (lastSync(now) && lastSync(now) !== lastSync(before))) reload();
    });
  }, [failed, accountId, reload]);

  // An open card is never empty, even before its text has been requested.
  return {
    ...content,
    loading: content.loading || isNew,
    reload,
    showFormatting,
  };
}

/**
 * The cards that have been read since their conversation was opened. Each marks its message read only once,
 * so a message that the user marks unread stays unread after a visit to another screen.
 */
const read = new Set<string>();
useStore.subscribe((now, before) => {
  if (now.activeId !== before.activeId) read.clear();
});

/** Defers the follow-up work, so that the user sees the text first. */
function followOpening(id: string, unread: boolean): void {
  requestIdleCallback(
    () => {
      const { messages, markRead } = useStore.getState();
      void markRead(unread && !read.has(id) ? [id] : []);
      read.add(id);
      void readAhead(messages[messages.findIndex((row) => row.id === id) + 1]);
    },
    { timeout: 500 },
  );
}
