import { ME, type SampleMail } from "./sample";

const CHANGES: [repository: string, title: string, author: string][] = [
  ["website", "Show opening hours on the start page", "ines-d"],
  ["website", "Load fonts before the first paint", "mateo-f"],
  ["website", "Remove the old contact form", "anna-b"],
  ["website", "Spell Inês correctly everywhere", "ines-d"],
  ["harbour-map", "Draw quay numbers at every zoom level", "anna-b"],
  ["harbour-map", "Tide table: use local time", "tom-o"],
  ["harbour-map", "Faster hit test for crowded berths", "mateo-f"],
  ["harbour-map", "Fix crash when the tide service is down", "tom-o"],
  ["harbour-map", "Keep the map position between visits", "ines-d"],
  ["print-kit", "Bleed marks for A3 posters", "ines-d"],
  ["print-kit", "Embed Thai glyphs in exported files", "mateo-f"],
  ["print-kit", "Export without a window", "mateo-f"],
  ["print-kit", "Round prices the way accountants do", "anna-b"],
  ["print-kit", "Warn about pictures under 200 dpi", "tom-o"],
];

const STEPS = [
  (author: string) => `${author} wants to merge 3 commits into main.`,
  () => "clara-l left a comment.\n\nLooks good. Could you add a test for the empty case?",
  (author: string) => `${author} pushed 1 commit.\n\nThe empty case is tested now.`,
  () => "clara-l merged this pull request.",
];

/** A few weeks of a team's code review notifications. */
export function codeReviews(): SampleMail[] {
  return CHANGES.flatMap(([repository, title, author], index) => {
    const number = 318 - index * 3;
    const id = (step: number) => `<northlight/${repository}/pull/${number}/${step}@github.com>`;
    return STEPS.map((text, step) => ({
      folder: "INBOX" as const,
      hoursAgo: 40 + index * 53 - step * 5,
      seen: true,
      mail: {
        from: { name: author, address: "notifications@github.com" },
        to: ME,
        subject: `${step > 0 ? "Re: " : ""}[northlight/${repository}] ${title} (PR #${number})`,
        messageId: id(step),
        inReplyTo: step > 0 ? id(0) : undefined,
        references: step > 0 ? id(0) : undefined,
        text: text(author),
        headers: {
          "X-GitHub-Reason": "subscribed",
          "List-Id": `northlight/${repository} <${repository}.northlight.github.com>`,
        },
      },
    }));
  });
}
