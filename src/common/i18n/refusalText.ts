import type { SendErrorNote } from "../records/drafts";
import type { Translate } from "./catalogue";

const NAMED_MAX = 3;

/** The people whom the server refused, or only their number if they are many. */
export const refusedPeople = (t: Translate, { recipients = [] }: SendErrorNote): string =>
  recipients.length > NAMED_MAX ? t("send.people", { n: recipients.length }) : recipients.join(", ");

/** Explains in a letter why the server refused it, with the server's own words. */
export function refusalText(t: Translate, note: SendErrorNote): string {
  const { recipients = [], detail } = note;
  const key = recipients.length > NAMED_MAX ? "send.rejectedNoteMany" : "send.rejectedNote";
  const text = t(key, { who: refusedPeople(t, note) });
  return detail ? `${text} (${detail})` : text;
}
