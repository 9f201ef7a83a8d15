import { Signature } from "lucide-react";
import { lazy } from "react";
import type { Section } from "../section";

export const signatures: Section = {
  id: "signatures",
  icon: Signature,
  /** Loaded on demand, since it pulls in the text editor. */
  Page: lazy(async () => ({ default: (await import("./SignaturesPage")).SignaturesPage })),
  settings: [
    {
      id: "signature",
      label: "settings.signature",
      hint: "settings.signatureHint",
      keywords: ["sigb.pickDesign", "sigb.logo", "sigb.photo", "sigb.customize"],
    },
  ],
};
