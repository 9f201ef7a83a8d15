import { Lightbulb } from "lucide-react";
import type { Section } from "../settings/section";
import { FeedbackPage } from "./FeedbackPage";

export const feedback: Section = {
  id: "feedback",
  icon: Lightbulb,
  Page: FeedbackPage,
  settings: [
    {
      id: "reportProblem",
      label: "report.title",
      hint: "report.settingsBody",
      keywords: ["report.pendingTitle"],
    },
    { id: "feedback", label: "fr.request", keywords: ["fr.seeRoadmap"] },
  ],
};
