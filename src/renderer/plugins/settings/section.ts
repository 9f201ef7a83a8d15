import { Puzzle } from "lucide-react";
import { lazy } from "react";
import type { Section } from "../../settings/section";

export const plugins: Section = {
  id: "plugins",
  icon: Puzzle,
  feature: "plugins",
  /** Loaded on demand, since most builds run no plug-ins. */
  Page: lazy(async () => ({ default: (await import("./PluginsSettings")).PluginsSettings })),
  settings: [
    { id: "plugins", label: "plugins.title", hint: "plugins.intro" },
    {
      id: "pluginsAccount",
      label: "plugins.account.signIn",
      hint: "plugins.account.sheetBody",
      keywords: ["plugins.account.signOut"],
    },
  ],
};
