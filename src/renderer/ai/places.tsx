import { type ComponentType, lazy, type ReactNode, Suspense, useState } from "react";
import type { AiTranslation } from "../../common/records/ai";
import type { MessageBody, MessageSummary } from "../../common/records/messages";
import { ErrorBoundary } from "../ui/Boundary";
import { useHeldSearch } from "./list/heldSearch";
import type { MessageHelpProps } from "./reader/MessageHelp";
import type { ThreadHelpProps } from "./reader/ThreadHelp";
import { useAiAllowed, useAiOn } from "./shared/useAiOn";

/**
 * The AI components that other screens embed. Each is loaded when it is first shown, contains its own errors,
 * and renders nothing when AI is off.
 */

function piece<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  return lazy(async () => ({ default: await load() }));
}

/** Shows `room` as a placeholder until the component has loaded. */
function Place({ content, room, children }: { content?: unknown; room?: ReactNode; children: ReactNode }) {
  return (
    <ErrorBoundary silent resetKey={content}>
      <Suspense fallback={room}>{children}</Suspense>
    </ErrorBoundary>
  );
}

const Thread = piece(async () => (await import("./reader/ThreadHelp")).ThreadHelp);
const Message = piece(async () => (await import("./reader/MessageHelp")).MessageHelp);
const TranslatedText = piece(async () => (await import("./reader/Translation")).Translation);
const Search = piece(async () => (await import("./list/NlSearchButton")).NlSearchButton);
const Conditions = piece(async () => (await import("./list/SearchSpecChips")).SearchSpecChips);
const Priority = piece(async () => (await import("./list/PriorityBar")).PriorityBar);

interface ThreadPlaceProps extends Pick<ThreadHelpProps, "active"> {
  /** Null until the rest of the conversation is known. */
  thread: MessageSummary[] | null;
}

/** Under the subject of the open conversation. */
export function ThreadHelp({ thread, active }: ThreadPlaceProps) {
  if (!useAiAllowed(active.accountId)) return null;
  const room = <div className="mb-3 h-7" />;
  return (
    <Place content={active} room={room}>
      {thread ? <Thread thread={thread} active={active} /> : room}
    </Place>
  );
}

/** Above the text of an open message. */
export function MessageHelp(props: MessageHelpProps) {
  if (!useAiAllowed(props.message.accountId)) return null;
  return (
    <Place content={props.message} room={<div className="h-9.5" />}>
      <Message {...props} />
    </Place>
  );
}

/** The translation of a message, until its text is loaded again. */
export function useTranslation(body: MessageBody | null) {
  const [held, setHeld] = useState<{ of: MessageBody | null; translation: AiTranslation | null } | null>(
    null,
  );
  return {
    translation: held?.of === body ? held.translation : null,
    onTranslation: (translation: AiTranslation | null) => setHeld({ of: body, translation }),
  };
}

export function Translation(translation: AiTranslation) {
  return (
    <Place content={translation.text}>
      <TranslatedText {...translation} />
    </Place>
  );
}

/** In the search field. */
export function PlainWordsSearch({ query }: { query: string }) {
  if (!useAiOn("nlSearch")) return null;
  return (
    <Place>
      <Search query={query} />
    </Place>
  );
}

/** Above the list: the search that AI built from plain words. */
export function SearchConditions() {
  const isHeld = useHeldSearch(({ spec }) => spec !== null);
  const isOn = useAiOn("nlSearch");
  if (!isHeld || !isOn) return null;
  return (
    <Place>
      <Conditions />
    </Place>
  );
}

/** Above the priority view. */
export function PriorityBar() {
  return (
    <Place>
      <Priority />
    </Place>
  );
}
