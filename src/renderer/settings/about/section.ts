import { Info } from "lucide-react";
import type { Section } from "../section";
import { AboutPage } from "./AboutPage";

export const about: Section = {
  id: "about",
  icon: Info,
  Page: AboutPage,
  settings: [
    { id: "about", label: "settings.nav.about", keywords: ["settings.aboutVersion"] },
    { id: "intro", label: "intro.showAgain", keywords: ["intro.welcome", "intro.whatsnew"] },
    { id: "whatsNew", label: "whatsNew.open", keywords: ["whatsNew.allTitle"] },
    { id: "help", label: "whatsNew.help", keywords: ["whatsNew.howItWorks"] },
  ],
};
