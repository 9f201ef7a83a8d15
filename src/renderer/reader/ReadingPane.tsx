import { AlarmClock, Mail, Zap } from "lucide-react";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { MessageSummary } from "../../common/records/messages";
import type { Template } from "../../common/records/templates";
import { useT } from "../i18n/useT";
import { snoozeMoment } from "../list/snoozeTimes";
import { usePreviews } from "../list/usePreviews";
import { useStore } from "../store/store";
import { Button } from "../ui/Button";
import { classes } from "../ui/classes";
import { MessageCard } from "./MessageCard";
import { MovedNote } from "./MovedNote";
import { ReaderToolbar } from "./ReaderToolbar";

/** The open message with the rest of its conversation. */
export function ReadingPane() {
  const active = useStore(({ messages, activeId }) => messages.find((message) => message.id === activeId));
  const besideList = useStore((state) => (state.settings?.readingPane ?? "right") === "right");
  return (
    <section
      className={classes(
        "flex min-h-0 min-w-0 flex-1 flex-col bg-surface",
        besideList && !active && "max-lg:hidden",
      )}
    >
      {active ? <OpenMessage active={active} /> : <NothingOpen />}
    </section>
  );
}

function NothingOpen() {
  const t = useT();
  return (
    <div className="grid flex-1 place-content-center justify-items-center gap-2 px-8 text-center text-muted">
      <Mail aria-hidden className="mb-2 size-10 text-faint" strokeWidth={1.25} />
      <p>{t("reading.selectPrompt")}</p>
      <p className="text-xs">{t("reading.keysHint")}</p>
    </div>
  );
}

function OpenMessage({ active }: { active: MessageSummary }) {
  const t = useT();
  const { id, accountId } = active;
  return (
    <>
      <ReaderToolbar active={active} />
      {active.snoozedUntil && <SnoozeStrip id={id} until={active.snoozedUntil} />}
      <MovedNote id={id} accountId={accountId} />
      {/* Narrow margins: beside the list of a window of the usual size there is just room for a newsletter's 600 px. */}
      <div className="min-h-0 flex-1 overflow-y-auto px-2 pt-4 pb-8 [scrollbar-gutter:stable]">
        <h1 className="selectable mx-5 mb-3 text-xl font-semibold break-words text-pretty">
          {active.subject || t("common.noSubject")}
        </h1>
        <QuickReplies id={id} accountId={accountId} />
        <Conversation active={active} />
      </div>
    </>
  );
}

function SnoozeStrip({ id, until }: { id: string; until: string }) {
  const t = useT();
  return (
    <div className="flex shrink-0 items-center gap-2 border-b bg-caution-soft px-5 py-1 text-sm">
      <AlarmClock aria-hidden className="size-4 text-caution" />
      <span className="flex-1">{t("reading.snoozedUntil", { when: snoozeMoment(new Date(until)) })}</span>
      <Button look="quiet" size="sm" onClick={() => useStore.getState().unsnooze([id])}>
        {t("tool.unsnooze")}
      </Button>
    </div>
  );
}

function QuickReplies({ id, accountId }: { id: string; accountId: string }) {
  const [templates, setTemplates] = useState<Template[]>([]);
  useEffect(() => {
    let current = true;
    const show = (list: Template[]) => {
      if (current) setTemplates(list.filter((template) => template.quick).slice(0, 3));
    };
    mail.templates.list(accountId).then(show, () => show([]));
    return () => {
      current = false;
    };
  }, [accountId]);

  const reply = async ({ html, text }: Template) => {
    const draft = await mail.compose.quoteFor(id, "reply");
    useStore.getState().openCompose({
      ...draft,
      html: html + draft.html.replace(/^<p><\/p>/, ""),
      text: `${text}\n\n${draft.text}`.trim(),
    });
  };
  if (templates.length === 0) return null;
  return (
    <div className="mx-5 mb-3 flex flex-wrap items-center gap-1.5">
      <Zap aria-hidden className="size-4 text-faint" />
      {templates.map((template) => (
        <Button
          key={template.id}
          size="sm"
          data-tip={template.text.slice(0, 120)}
          onClick={() => reply(template)}
          className="max-w-48"
        >
          <span className="truncate">{template.name}</span>
        </Button>
      ))}
    </div>
  );
}

/** The conversation of the open message, read again whenever its account's mail changes. */
function useThread(active: MessageSummary) {
  const { id, threadId, accountId } = active;
  const [thread, setThread] = useState({ openedId: "", messages: [active] });
  const [tick, setTick] = useState(0);
  useEffect(
    () =>
      mail.on("messages:changed", (event) => {
        if (event.accountId === accountId) setTick((count) => count + 1);
      }),
    [accountId],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: the tick asks for a fresh reading
  useEffect(() => {
    let current = true;
    const show = (messages: MessageSummary[]) => {
      if (current) setThread({ openedId: id, messages });
    };
    mail.messages.thread(threadId, accountId, id).then(
      (answer) => show(answer.messages),
      () => show([]),
    );
    return () => {
      current = false;
    };
  }, [id, threadId, accountId, tick]);

  const drop = (messageId: string) =>
    setThread(({ openedId, messages }) => ({
      openedId,
      messages: messages.filter((message) => message.id !== messageId),
    }));
  const known = thread.messages.some((message) => message.id === id);
  return { thread: known ? thread.messages : [active], isCurrent: thread.openedId === id, drop };
}

function Conversation({ active }: { active: MessageSummary }) {
  const { thread, isCurrent, drop } = useThread(active);
  usePreviews(thread);
  const cards = useRef<HTMLDivElement>(null);
  const [state, setState] = useState({ openedId: active.id, expanded: [active.id], focusId: active.id });
  const opened =
    state.openedId === active.id ? state : { openedId: active.id, expanded: [active.id], focusId: active.id };

  // biome-ignore lint/correctness/useExhaustiveDependencies: the earlier messages move the open one down when they come
  useLayoutEffect(() => {
    const card = cards.current!.querySelector<HTMLElement>(`[data-id="${CSS.escape(active.id)}"]`);
    const pane = cards.current!.parentElement!;
    pane.scrollTop = 0;
    if (!card || card.offsetTop - pane.offsetTop <= pane.clientHeight / 2) return;
    card.scrollIntoView();
    // Its text comes later and makes room to move up, unless the person has scrolled meanwhile.
    let placedAt = pane.scrollTop;
    const grown = new ResizeObserver(() => {
      if (pane.scrollTop !== placedAt) return grown.disconnect();
      card.scrollIntoView();
      placedAt = pane.scrollTop;
    });
    grown.observe(card);
    return () => grown.disconnect();
  }, [active.id, isCurrent]);

  const toggle = (id: string) => {
    const isOpen = opened.expanded.includes(id);
    setState({
      ...opened,
      focusId: isOpen ? opened.focusId : id,
      expanded: isOpen ? opened.expanded.filter((other) => other !== id) : [...opened.expanded, id],
    });
  };
  const onDiscarded = (id: string) => {
    if (id === active.id) useStore.getState().setActive(null);
    else drop(id);
  };
  return (
    <div ref={cards} className="space-y-2.5">
      {thread.map((message) => (
        <MessageCard
          key={message.id}
          m={message}
          thread={thread}
          expanded={opened.expanded.includes(message.id)}
          focused={message.id === opened.focusId}
          onFocus={() => opened.focusId !== message.id && setState({ ...opened, focusId: message.id })}
          onToggle={() => toggle(message.id)}
          onDiscarded={() => onDiscarded(message.id)}
        />
      ))}
    </div>
  );
}
