import { Inbox, Layers, type LucideIcon, Megaphone, MessagesSquare, Tag, Users } from "lucide-react";
import type { InboxTab } from "../store/state";

export const TAB_ICONS: Record<InboxTab, LucideIcon> = {
  all: Layers,
  primary: Inbox,
  promotions: Tag,
  social: Users,
  updates: Megaphone,
  forums: MessagesSquare,
};
