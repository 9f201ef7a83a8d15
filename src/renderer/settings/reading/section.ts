import { BookOpen } from "lucide-react";
import type { Section } from "../section";
import { ReadingPage } from "./ReadingPage";

export const reading: Section = {
  id: "reading",
  icon: BookOpen,
  Page: ReadingPage,
  settings: [
    { id: "remoteImages", label: "settings.remoteImages", hint: "settings.remoteImagesHint" },
    {
      id: "riskWarnings",
      label: "settings.riskWarnings",
      hint: "settings.riskWarningsHint",
      keywords: ["risk.tag.danger", "risk.banner.danger"],
    },
    { id: "darkMail", label: "settings.darkMail", hint: "settings.darkMailHint" },
  ],
};
