import type { MessageKey } from "../../common/i18n/english";

/** How the wizard presents each mail provider, by the id of its preset. */

type PresetId = "gmail" | "outlook" | "yahoo" | "icloud" | "other";

interface Presentation {
  name: MessageKey;
  sub: MessageKey;
  badge: { letter: string; look: string };
  /** An example address at the provider. */
  example: string;
  note?: MessageKey;
}

const DANGER = "bg-danger/15 text-danger";
const PRIMARY = "bg-accent/15 text-accent";
const NEUTRAL = "bg-sunken text-ink";

const PRESENTATION: Record<PresetId, Presentation> = {
  gmail: {
    name: "wizard.choose.gmail",
    sub: "wizard.choose.gmailSub",
    badge: { letter: "G", look: DANGER },
    example: "you@gmail.com",
    note: "wizard.help.gmailNote",
  },
  outlook: {
    name: "wizard.choose.outlook",
    sub: "wizard.choose.outlookSub",
    badge: { letter: "O", look: PRIMARY },
    example: "you@outlook.com",
    note: "wizard.help.outlookNote",
  },
  yahoo: {
    name: "wizard.choose.yahoo",
    sub: "wizard.choose.yahooSub",
    badge: { letter: "Y", look: PRIMARY },
    example: "you@yahoo.com",
  },
  icloud: {
    name: "wizard.choose.icloud",
    sub: "wizard.choose.icloudSub",
    badge: { letter: "i", look: NEUTRAL },
    example: "you@icloud.com",
    note: "wizard.help.icloudNote",
  },
  other: {
    name: "wizard.choose.other",
    sub: "wizard.choose.otherSub",
    badge: { letter: "@", look: NEUTRAL },
    example: "you@example.com",
  },
};

export const presentationOf = (id: string): Presentation =>
  PRESENTATION[id as PresetId] ?? PRESENTATION.other;
