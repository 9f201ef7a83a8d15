import { useCallback, useEffect, useRef, useState } from "react";
import type { Attachment, MessageBody, MessageSummary } from "../../common/records/messages";
import type { MessageContent } from "../../common/records/requests";
import type { RiskAssessment } from "../../common/records/risk";
import type { TrackedMessage } from "../../common/records/tracking";
import { explainServerError } from "../store/explainError";
import { type Store, useStore } from "../store/store";
import { fetchInlinePictures } from "./dataUrls";
import { allowMarkingReadAgain, markReadAndPrefetchNext } from "./markReadAndPrefetchNext";
import { prefetchedMail } from "./prefetchMail";

export interface LoadedContent {
  body: MessageBody | null;
  /** The mail that it answers, if the conversation shows that. */
  answered?: MessageContent["answered"];
  attachments: Attachment[];
  /** The data URLs of the mail's inline pictures, by content id. */
  pictures: ReadonlyMap<string, string>;
  /** The read tracking of a letter that the user sent; null if it isn't tracked. */
  tracked: TrackedMessage | null;
  /** The risk assessed with the body, until the message's row is loaded again. */
  risk?: RiskAssessment | null;
}

export interface MessageContentState extends LoadedContent {
  loading: boolean;
  error: string | null;
}

/** The message may have been changed on its way, so only its plain text is shown. */
export const isOnlyText = (body: MessageBody | null): boolean => body?.security?.readerText !== undefined;

const NO_CONTENT: MessageContentState = {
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
): MessageContentState & { reload: () => void; showFormatting: () => void } {
  const { id, accountId } = message;
  const isUnread = useRef(false);
  isUnread.current = !message.flags.seen;
  const [content, setContent] = useState(NO_CONTENT);
  const [request, setRequest] = useState({ reloads: 0, withHeavyFormatting: false });
  const reload = useCallback(() => setRequest((last) => ({ ...last, reloads: last.reloads + 1 })), []);
  const showFormatting = () =>
    setRequest(({ reloads }) => ({ reloads: reloads + 1, withHeavyFormatting: true }));

  // A card that has just opened shows prefetched content at once, without an empty first frame.
  const hasJustOpened = open && content === NO_CONTENT;
  if (hasJustOpened) {
    const prefetched = prefetchedContent(id, request.reloads);
    if (prefetched) setContent({ ...NO_CONTENT, ...prefetched });
  }

  // Depends only on the id, since a message's record is replaced whenever its folder changes.
  useEffect(() => {
    if (!open) {
      allowMarkingReadAgain(id);
      return;
    }
    let ignore = false;
    const show = (part: Partial<MessageContentState>) => {
      if (!ignore) setContent((shown) => ({ ...shown, ...part }));
    };
    const load = async () => {
      show({ loading: true, error: null });
      const received = await mail.messages.body(id, request.withHeavyFormatting);
      if (ignore) return;
      show(received);
      markReadAndPrefetchNext(id, isUnread.current);
      const pictures = await fetchInlinePictures(received.attachments, () => !ignore);
      if (pictures.size > 0) show({ pictures });
    };

    const prefetched = prefetchedContent(id, request.reloads);
    if (prefetched) {
      // The first render has usually shown it already.
      setContent((shown) => (shown.body === prefetched.body ? shown : { ...NO_CONTENT, ...prefetched }));
      markReadAndPrefetchNext(id, isUnread.current);
    } else {
      load().then(
        () => show({ loading: false }),
        (error) => show({ loading: false, error: explainServerError(error) }),
      );
    }
    mail.tracking.forMessage(id).then(
      (tracked) => show({ tracked }),
      () => show({ tracked: null }),
    );
    return () => {
      ignore = true;
    };
  }, [id, open, request]);

  // From now on the row has the latest verdict, which also changes when the message leaves Spam.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new row ends the body's verdict
  useEffect(() => setContent((shown) => (shown.risk ? { ...shown, risk: null } : shown)), [message.risk]);

  // An earlier version stored the body, and it couldn't be examined yet. One more try is enough.
  const isUnexamined = isOnlyText(content.body) && content.body?.security?.mayBeAltered === undefined;
  useRetryWhenBack(content.error !== null || (isUnexamined && request.reloads === 0), accountId, reload);
  useEffect(
    () => mail.on("messages:plainOnly", (message) => open && message.id === id && reload()),
    [id, open, reload],
  );

  // A card that has just opened counts as loading, although its request begins only after this render.
  return { ...content, loading: content.loading || hasJustOpened, reload, showFormatting };
}

/** The content that was loaded before the message was opened. A reload asks the core again. */
function prefetchedContent(id: string, reloads: number) {
  return reloads === 0 ? prefetchedMail(id)?.content : undefined;
}

/** Retries a failed load as soon as the server responds or the app is unlocked. */
function useRetryWhenBack(failed: boolean, accountId: string, reload: () => void): void {
  useEffect(() => {
    if (!failed) return;
    const lastSync = ({ syncStatus }: Store) => syncStatus[accountId]?.lastSyncAt;
    return useStore.subscribe((now, before) => {
      const isUnlocked = before.locked && !now.locked;
      if (isUnlocked || (lastSync(now) && lastSync(now) !== lastSync(before))) reload();
    });
  }, [failed, accountId, reload]);
}
