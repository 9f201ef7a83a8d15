import { Bell } from "lucide-react";
import type { Section } from "../section";
import { NotificationsPage } from "./NotificationsPage";

export const notifications: Section = {
  id: "notifications",
  icon: Bell,
  Page: NotificationsPage,
  settings: [
    { id: "notifyNewMail", label: "settings.notifyNewMail" },
    {
      id: "showCodes",
      label: "settings.showCodes",
      hint: "settings.showCodesHint",
      keywords: ["settings.clearCodes", "notify.copyCode"],
    },
    {
      id: "notifyTabs",
      label: "settings.notifyTabs",
      hint: "settings.notifyTabsHint",
      keywords: ["tabs.updates", "tabs.promotions", "tabs.social", "settings.winOpen"],
    },
    {
      id: "keepRunning",
      label: "settings.keepRunning",
      hint: "settings.keepRunningHint",
      keywords: ["settings.trayWords"],
    },
    {
      id: "startAtLogin",
      label: "settings.startAtLogin",
      hint: "settings.startAtLoginHint",
      // Hidden where the program can't start at login.
      feature: "startAtLogin",
    },
    { id: "vips", label: "settings.vips", hint: "settings.vipsHint", keywords: ["settings.vipOnly"] },
    { id: "trackingToasts", label: "settings.trackingToasts" },
  ],
};
