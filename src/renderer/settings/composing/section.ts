import { Send } from "lucide-react";
import type { Section } from "../section";
import { ComposingPage } from "./ComposingPage";

export const composing: Section = {
  id: "composing",
  icon: Send,
  Page: ComposingPage,
  settings: [
    { id: "defaultReply", label: "settings.defaultReply" },
    { id: "undoSend", label: "settings.undoSend", hint: "settings.undoSendHint" },
    {
      id: "composeStyle",
      label: "settings.composeStyle",
      hint: "settings.composeStyleHint",
      keywords: ["editor.font", "editor.size", "editor.colorText", "settings.composeFormatting"],
    },
    { id: "templates", label: "settings.templates" },
  ],
};
