import type { Folder } from "./accounts";
import type { InboxCategory } from "./categories";
import type { MessageSummary } from "./messages";

interface MovedMail extends Pick<MessageSummary, "id" | "accountId" | "subject"> {
  /** The sender's name, else the address. */
  sender: string;
  senderEmail: string;
}

export interface MovedToFolder extends MovedMail {
  toFolder: Pick<Folder, "id" | "name" | "role">;
}

export interface MovedToTab extends MovedMail {
  fromCategory: InboxCategory;
  toCategory: InboxCategory;
}

/** Mail that was moved automatically; the token undoes the move. */
export interface AutoMove {
  token: string;
  /** "auto": the mail changed to another tab when its body arrived. */
  reason: "auto" | "rule";
  /** Only when all items came from one named rule. */
  ruleName?: string;
  items: (MovedToFolder | MovedToTab)[];
}
