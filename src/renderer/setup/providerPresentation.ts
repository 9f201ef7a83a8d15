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

const RED_BADGE = "bg-danger/15 text-danger";
const ACCENT_BADGE = "bg-accent/15 text-accent";
const NEUTRAL_BADGE = "bg-sunken text-ink";

const PRESENTATION: Record<PresetId, Presentation> = {
  gmail: {
    nameKey: "wizard.choose.gmail",
    subtitleKey: "wizard.choose.gmailSub",
    badge: { letter: "G", className: RED_BADGE },
    example: "you@gmail.com",
    noteKey: "wizard.help.gmailNote",
  },
  outlook: {
    nameKey: "wizard.choose.outlook",
    subtitleKey: "wizard.choose.outlookSub",
    badge: { letter: "O", className: ACCENT_BADGE },
    example: "you@outlook.com",
    noteKey: "wizard.help.outlookNote",
  },
  yahoo: {
    nameKey: "wizard.choose.yahoo",
    subtitleKey: "wizard.choose.yahooSub",
    badge: { letter: "Y", className: ACCENT_BADGE },
    example: "you@yahoo.com",
  },
  icloud: {
    nameKey: "wizard.choose.icloud",
    subtitleKey: "wizard.choose.icloudSub",
    badge: { letter: "i", className: NEUTRAL_BADGE },
    example: "you@icloud.com",
    noteKey: "wizard.help.icloudNote",
  },
  other: {
    nameKey: "wizard.choose.other",
    subtitleKey: "wizard.choose.otherSub",
    badge: { letter: "@", className: NEUTRAL_BADGE },
    example: "you@example.com",
  },
};

export const presentationOf = (id: string): Presentation =>
  PRESENTATION[id as PresetId] ?? PRESENTATION.other;
