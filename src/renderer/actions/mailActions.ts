import {
  AlarmClock,
  AlarmClockOff,
  Archive,
  Forward,
  Mail,
  MailOpen,
  OctagonAlert,
  Reply,
  ReplyAll,
  Star,
  Trash2,
} from "lucide-react";
import type { MessageSummary } from "../../common/records/messages";
import { openSnooze } from "../snooze/SnoozeDialog";
import { folderTools } from "../store/folderTools";
import { useStore } from "../store/store";
import type { MailAction, Target } from "./action";

const store = () => useStore.getState();

const offeredIn = (tool: string) => (on: Target) =>
  (folderTools(on.role) as readonly string[]).includes(tool);

/** For actions that apply only to the open message when run from its own toolbar. */
const ownIds = ({ ids, openId }: Target) => ids ?? (openId === undefined ? undefined : [openId]);

function answer(mode: "reply" | "replyAll" | "forward") {
  const { activeId, composeAnswer } = store();
  return activeId === null ? undefined : composeAnswer(activeId, mode);
}

/** These shortcuts ignore the selection. */
function withOpenMessage(
  change: (message: MessageSummary) => Parameters<ReturnType<typeof store>["act"]>[0],
) {
  const { messages, activeId, act } = store();
  const message = messages.find((row) => row.id === activeId);
  return message && act(change(message), [message.id]);
}

/** All mail actions, except those that only one menu offers. */
export const ACTIONS = {
  compose: { label: "palette.compose", keys: ["c"], run: () => store().composeNew() },
  reply: {
    label: "tool.reply",
    icon: Reply,
    once: true,
    keys: ["r"],
    press: () => answer(store().settings?.defaultReplyAll ? "replyAll" : "reply"),
    run: () => answer("reply"),
  },
  replyAll: {
    label: "tool.replyAll",
    icon: ReplyAll,
    once: true,
    keys: ["a"],
    run: () => answer("replyAll"),
  },
  forward: {
    label: "tool.forward",
    icon: Forward,
    once: true,
    keys: ["f"],
    run: () => answer("forward"),
  },
  deleteForever: {
    label: "tool.deleteForever",
    once: true,
    named: true,
    when: offeredIn("deleteForever"),
    run: (on) => store().act("deleteForever", ownIds(on)),
  },
  moveToInbox: {
    label: "tool.moveToInbox",
    once: true,
    named: true,
    when: offeredIn("moveToInbox"),
    run: (on) => store().act("inbox", ownIds(on)),
  },
  notSpam: {
    label: "tool.notSpam",
    icon: OctagonAlert,
    once: true,
    named: true,
    when: offeredIn("notSpam"),
    run: (on) => store().act("notSpam", ownIds(on)),
  },
  archive: {
    label: "tool.archive",
    icon: Archive,
    once: true,
    keys: ["e"],
    when: offeredIn("archive"),
    run: ({ ids }) => store().act("archive", ids),
  },
  snooze: {
    label: "tool.snooze",
    icon: AlarmClock,
    keys: ["b"],
    when: (on) => offeredIn("snooze")(on) && !on.snoozed && !on.whole,
    run: (on) => openSnooze(ownIds(on) ?? store().currentIds()),
  },
  unsnooze: {
    label: "tool.unsnooze",
    icon: AlarmClockOff,
    when: (on) => offeredIn("snooze")(on) && on.snoozed === true && !on.whole,
    run: (on) => store().unsnooze(ownIds(on)),
  },
  trash: {
    label: "tool.delete",
    icon: Trash2,
    once: true,
    keys: ["#", "Delete"],
    when: offeredIn("delete"),
    run: ({ ids }) => store().act("trash", ids),
  },
  spam: {
    label: "menu.spam",
    tip: "tool.spam",
    icon: OctagonAlert,
    once: true,
    keys: ["!"],
    when: offeredIn("spam"),
    run: ({ ids }) => store().act("spam", ids),
  },
  star: {
    label: "tool.star",
    icon: Star,
    pressed: (on) => on.starred === true,
    keys: ["s"],
    press: () => withOpenMessage(({ flags }) => (flags.flagged ? "unstar" : "star")),
    run: ({ ids, starred }) => store().act(starred ? "unstar" : "star", ids),
  },
  read: {
    label: "list.markRead",
    icon: MailOpen,
    when: (on) => !on.read,
    run: ({ ids }) => store().act("read", ids),
  },
  unread: {
    label: "list.markUnread",
    icon: Mail,
    when: (on) => on.read === true,
    run: ({ ids }) => store().act("unread", ids),
  },
  /** Combines the two actions above, for the open message. */
  toggleRead: {
    label: "tool.markUnread",
    icon: Mail,
    keys: ["u"],
    press: () => withOpenMessage(({ flags }) => (flags.seen ? "unread" : "read")),
    run: ({ ids, read }) => store().act(read ? "unread" : "read", ids),
  },
} satisfies Record<string, MailAction>;
