import type { MessageKey } from "../../common/i18n/english";

interface Presentation {
  letter: string;
  colors: string;
  noteKey?: MessageKey;
}

const ACCENT = "bg-accent/15 text-accent";
const NEUTRAL = "bg-sunken text-ink";

const PRESENTATION = {
  gmail: { letter: "G", colors: "bg-danger/15 text-danger", noteKey: "wizard.help.gmailNote" },
  outlook: { letter: "O", colors: ACCENT },
  yahoo: { letter: "Y", colors: ACCENT },
  icloud: { letter: "i", colors: NEUTRAL, noteKey: "wizard.help.icloudNote" },
  other: { letter: "@", colors: NEUTRAL },
} as const satisfies Record<string, Presentation>;

/** How the wizard presents a mail provider, by the id of its preset. */
export function presentationOf(presetId: string) {
  const id = presetId as keyof typeof PRESENTATION;
  const presentation: Presentation = PRESENTATION[id];
  return { ...presentation, nameKey: `wizard.choose.${id}`, subtitleKey: `wizard.choose.${id}Sub` } as const;
}
