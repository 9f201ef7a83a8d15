import type { SendErrorNote } from "../records/drafts";
import type { Translate } from "./catalogue";

const NAMED_MAX = 3;

/** The people whom the server refused, or only their number if they are many. */
export const refusedPeople = (t: Translate, { recipients = [] }: SendErrorNote): string =>
  recipients.length > NAMED_MAX ? t("send.people", { n: recipients.length }) : recipients.join(", ");
