import { useCallback, useEffect, useRef, useState } from "react";
import type { Attachment, MessageBody, MessageSummary } from "../../common/records/messages";
import type { TrackedMessage } from "../../common/records/tracking";
import { explainError } from "../store/explainError";
import { useStore } from "../store/store";
import { attachmentDataUrl } from "./dataUrls";
import { readAhead, readBody } from "./readAhead";

export interface MessageContent {
  body: MessageBody | null;
  attachments: Attachment[];
  /** Data addresses of the pictures that travelled with the mail, by content id. */
  pictures: ReadonlyMap<string, string>;
  tracked: TrackedMessage | null;
  loading: boolean;
  error: string | null;
}

const NOTHING: MessageContent = {
  body: null,
  attachments: [],
  pictures: new Map(),
  tracked: null,
  loading: false,
  error: null,
};

/** Loads a message's body while its card is open, and marks the message read once it is there. */
export function useMessageContent(
  message: MessageSummary,
  open: boolean,
): MessageContent & { reload: () => void } {
  const { id } = message;
  const unread = useRef(false);
  unread.current = !message.flags.seen;
  const [content, setContent] = useState(NOTHING);
  const [tick, setTick] = useState(0);

  // The id alone decides: a message's record is renewed with every change of its folder.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the tick asks for a fresh reading
  useEffect(() => {
    if (!open) return;
    let current = true;
    const add = (part: Partial<MessageContent>) => {
      if (current) setContent((before) => ({ ...before, ...part }));
    };
    const load = async () => {
      const { body, attachments } = await readBody(id);
      if (!current) return;
      add({ body, attachments });
      const toMark = unread.current ? [id] : [];
      // First the person sees the text; what follows from that can wait.
      requestIdleCallback(
        () => {
          const { messages, markRead } = useStore.getState();
          void markRead(toMark);
          readAhead(messages[messages.findIndex((row) => row.id === id) + 1]);
        },
        { timeout: 500 },
      );
      const pictures = new Map<string, string>();
      for (const { id: attachmentId, isInline, contentId } of attachments) {
        const url = isInline && contentId && current && (await attachmentDataUrl(attachmentId));
        if (url) pictures.set(contentId.replace(/^<|>$/g, ""), url);
      }
      if (pictures.size > 0) add({ pictures });
    };
    add({ loading: true, error: null });
    load().then(
      () => add({ loading: false }),
      (error) => add({ loading: false, error: explainError(error) }),
    );
    mail.tracking.forMessage(id).then(
      (tracked) => add({ tracked }),
      () => add({ tracked: null }),
    );
    return () => {
      current = false;
    };
  }, [id, open, tick]);

  return { ...content, reload: useCallback(() => setTick((count) => count + 1), []) };
}
