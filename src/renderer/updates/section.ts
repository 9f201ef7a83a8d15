import { RefreshCw } from "lucide-react";
import type { Section } from "../settings/section";
import { UpdatesPage } from "./UpdatesPage";

export const updates: Section = {
  id: "updates",
  icon: RefreshCw,
  Page: UpdatesPage,
  settings: [
    {
      id: "updates",
      label: "security.updates.title",
      hint: "security.updates.hint",
      keywords: ["security.updates.autoCheck", "security.updates.autoDownload", "security.updates.early"],
    },
  ],
};
