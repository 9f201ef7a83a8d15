import type { PriorityLabel } from "../../common/records/messages";

export const PRIORITY_TONE: Record<PriorityLabel, string> = {
  needs_reply: "bg-danger/15 text-danger",
  fyi: "bg-accent/15 text-accent",
  receipt: "bg-success/15 text-success",
  newsletter: "bg-sunken text-muted",
};

/** The classes of a row's parts, and whether it has the unread dot. */
export function rowLook({
  unread,
  active,
  selected,
}: {
  unread: boolean;
  active: boolean;
  selected: boolean;
}) {
  const ink = unread ? "font-semibold text-ink" : "text-ink/80";
  return {
    row: active
      ? "bg-selected ring-2 ring-inset ring-accent/45"
      : selected
        ? "bg-accent/10"
        : "hover:bg-hover",
    sender: ink,
    subject: ink,
    date: unread ? "font-semibold text-ink" : "text-muted",
    dot: unread,
  };
}

/** Only the open message's row is a tab stop; otherwise Tab would never get past the list. */
export const rowTabIndex = (active: boolean) => (active ? 0 : -1);

export type RowLook = ReturnType<typeof rowLook>;
