import { Tags } from "lucide-react";
import type { Section } from "../section";
import { InboxPage } from "./InboxPage";

export const inbox: Section = {
  id: "inbox",
  icon: Tags,
  Page: InboxPage,
  settings: [
    {
      id: "inboxTabs",
      label: "inbox.tabs",
      hint: "inbox.tabsHint",
      keywords: [
        "tabs.promotions",
        "tabs.social",
        "tabs.updates",
        "tabs.forums",
        "inbox.showTabs",
        "inbox.showAll",
        "tabs.all",
      ],
    },
    { id: "senderRules", label: "inbox.senders", hint: "inbox.sendersHint" },
    { id: "labels", label: "inbox.labels", hint: "inbox.labelsHint", keywords: ["inbox.createLabel"] },
    {
      id: "blockedSenders",
      label: "blocked.title",
      hint: "blocked.hint",
      keywords: ["blocked.unblock", "block.block"],
    },
  ],
};
