import { type ReactNode, Suspense, useState } from "react";
import type { AiTranslation } from "../../common/records/ai";
import type { MessageBody, MessageSummary } from "../../common/records/messages";
import { ErrorBoundary } from "../ui/ErrorBoundary";
import { lazyComponent } from "../ui/lazyComponent";
import { useAiSearch } from "./list/aiSearch";
import type { MessageHelpProps } from "./reader/MessageHelp";
import type { ThreadHelpProps } from "./reader/ThreadHelp";
import { useAiAllowed, useAiOn } from "./shared/useAiOn";

/**
 * The AI components that other screens embed. Each is loaded when it is first shown, contains its own errors,
 * and renders nothing when AI is off.
 */

/** Shows the placeholder until the component has loaded. */
function Slot({
  resetKey,
  placeholder,
  children,
}: {
  resetKey?: unknown;
  placeholder?: ReactNode;
  children: ReactNode;
}) {
  return (
    <ErrorBoundary hidesErrors resetKey={resetKey}>
      <Suspense fallback={placeholder}>{children}</Suspense>
    </ErrorBoundary>
  );
}

const LazyThreadHelp = lazyComponent(async () => (await import("./reader/ThreadHelp")).ThreadHelp);
const LazyMessageHelp = lazyComponent(async () => (await import("./reader/MessageHelp")).MessageHelp);
const LazyTranslation = lazyComponent(async () => (await import("./reader/Translation")).Translation);
const LazySearchButton = lazyComponent(async () => (await import("./list/NlSearchButton")).NlSearchButton);
const LazySearchChips = lazyComponent(async () => (await import("./list/SearchSpecChips")).SearchSpecChips);
const LazyPriorityBar = lazyComponent(async () => (await import("./list/PriorityBar")).PriorityBar);

interface ThreadSlotProps extends Pick<ThreadHelpProps, "active"> {
  /** Null until the rest of the conversation is known. */
  thread: MessageSummary[] | null;
}

/** The buttons that summarise the open conversation and draft a reply, under its subject. */
export function ThreadHelp({ thread, active }: ThreadSlotProps) {
  if (!useAiAllowed(active.accountId)) return null;
  const placeholder = <div className="mb-3 h-7" />;
  return (
    <Slot resetKey={active} placeholder={placeholder}>
      {thread ? <LazyThreadHelp thread={thread} active={active} /> : placeholder}
    </Slot>
  );
}

/** The buttons that translate an open message and find its action items, above its text. */
export function MessageHelp(props: MessageHelpProps) {
  if (!useAiAllowed(props.message.accountId)) return null;
  return (
    <Slot resetKey={props.message} placeholder={<div className="h-9.5" />}>
      <LazyMessageHelp {...props} />
    </Slot>
  );
}

/** The translation of a message, until its text is loaded again. */
export function useMessageTranslation(body: MessageBody | null) {
  const [state, setState] = useState<{
    originalBody: MessageBody | null;
    translation: AiTranslation | null;
  } | null>(null);
  return {
    translation: state?.originalBody === body ? state.translation : null,
    onTranslation: (translation: AiTranslation | null) => setState({ originalBody: body, translation }),
  };
}

export function Translation(translation: AiTranslation) {
  return (
    <Slot resetKey={translation.text}>
      <LazyTranslation {...translation} />
    </Slot>
  );
}

/** In the search field. */
export function NlSearchButton({ query }: { query: string }) {
  if (!useAiOn("nlSearch")) return null;
  return (
    <Slot>
      <LazySearchButton query={query} />
    </Slot>
  );
}

/** Above the list: the search that AI built from plain words. */
export function SearchSpecChips() {
  const hasSearch = useAiSearch(({ spec }) => spec !== null);
  const isOn = useAiOn("nlSearch");
  if (!hasSearch || !isOn) return null;
  return (
    <Slot>
      <LazySearchChips />
    </Slot>
  );
}

/** Above the priority view. */
export function PriorityBar() {
  return (
    <Slot>
      <LazyPriorityBar />
    </Slot>
  );
}
