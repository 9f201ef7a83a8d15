import { Palette } from "lucide-react";
import type { Section } from "../section";
import { AppearancePage } from "./AppearancePage";

export const appearance: Section = {
  id: "appearance",
  icon: Palette,
  Page: AppearancePage,
  settings: [
    { id: "theme", label: "settings.theme" },
    {
      id: "glass",
      label: "glass.title",
      hint: "glass.hint",
      keywords: ["glass.transparency", "themes.reduceTransparency"],
    },
    { id: "density", label: "settings.density" },
    { id: "avatarStyle", label: "settings.avatarStyle", hint: "settings.avatarStyleHint" },
    { id: "readingPane", label: "settings.readingPane" },
  ],
};
