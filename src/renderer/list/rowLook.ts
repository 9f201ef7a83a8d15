import type { MessageSummary, PriorityLabel } from "../../common/records/messages";

export const PRIORITY_TONE: Record<PriorityLabel, string> = {
  needs_reply: "bg-danger/15 text-danger",
  fyi: "bg-accent/15 text-accent",
  receipt: "bg-success/15 text-success",
  newsletter: "bg-sunken text-muted",
};

/** The look of a row's sender and subject. */
export const rowInk = ({ flags }: MessageSummary) => (flags.seen ? "text-ink/80" : "font-semibold text-ink");

/** Only the open message's row is a tab stop; otherwise Tab would never get past the list. */
export const rowTabIndex = (active: boolean) => (active ? 0 : -1);
