import { getKv, setKv } from "../store/settings";
import type { MailStore } from "./mailStore";

/**
 * How many people are stored of each address field. A sender can put a hundred thousand there, and the window holds these
 * lists for every row that it shows.
 */
export const PEOPLE_MAX = 1000;

const LISTS = ["to_json", "cc_json", "bcc_json", "reply_to_json"];
/** A thousand people take up less. */
const LONG_BYTES = 200_000;
const ARE_SHORT = "addressLists.areShort";

const firstPeople = (list: string) => `(SELECT json_group_array(json(value)) FROM
  (SELECT value FROM json_each(CASE WHEN json_valid(${list}) THEN ${list} END) LIMIT ${PEOPLE_MAX}))`;

/** Earlier versions stored everybody, which crashed the window. Runs only once, since it looks at all mail. */
export function shortenAddressLists(store: MailStore): void {
  if (getKv(store, ARE_SHORT, false)) return;
  const length = LISTS.map((list) => `octet_length(${list})`).join(" + ");
  const shortened = LISTS.map((list) => `${list} = ${firstPeople(list)}`).join(", ");
  // An encrypted database overwrites what is removed, which would take several times as long here.
  store.db.pragma("secure_delete = OFF");
  store.transaction(() => {
    store.stmt(`UPDATE messages SET ${shortened} WHERE ${length} > ${LONG_BYTES}`).run();
    setKv(store, ARE_SHORT, true);
  });
  store.db.pragma("secure_delete = ON");
}
