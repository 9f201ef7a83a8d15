import type { MessageKey } from "../../common/i18n/english";

/** How the wizard presents each mail provider, by the id of its preset. */

type PresetId = "gmail" | "outlook" | "yahoo" | "icloud" | "other";

interface Presentation {
  nameKey: MessageKey;
  subtitleKey: MessageKey;
  badge: { letter: string; className: string };
  /** An example address at the provider. */
  example: string;
  noteKey?: MessageKey;
}

const DANGER = "bg-danger/15 text-danger";
const PRIMARY = "bg-accent/15 text-accent";
const NEUTRAL = "bg-sunken text-ink";

const PRESENTATION: Record<PresetId, Presentation> = {
  gmail: {
    nameKey: "wizard.choose.gmail",
    subtitleKey: "wizard.choose.gmailSub",
    badge: { letter: "G", className: DANGER },
    example: "you@gmail.com",
    noteKey: "wizard.help.gmailNote",
  },
  outlook: {
    nameKey: "wizard.choose.outlook",
    subtitleKey: "wizard.choose.outlookSub",
    badge: { letter: "O", className: PRIMARY },
    example: "you@outlook.com",
    noteKey: "wizard.help.outlookNote",
  },
  yahoo: {
    nameKey: "wizard.choose.yahoo",
    subtitleKey: "wizard.choose.yahooSub",
    badge: { letter: "Y", className: PRIMARY },
    example: "you@yahoo.com",
  },
  icloud: {
    nameKey: "wizard.choose.icloud",
    subtitleKey: "wizard.choose.icloudSub",
    badge: { letter: "i", className: NEUTRAL },
    example: "you@icloud.com",
    noteKey: "wizard.help.icloudNote",
  },
  other: {
    nameKey: "wizard.choose.other",
    subtitleKey: "wizard.choose.otherSub",
    badge: { letter: "@", className: NEUTRAL },
    example: "you@example.com",
  },
};

export const presentationOf = (id: string): Presentation =>
  PRESENTATION[id as PresetId] ?? PRESENTATION.other;
