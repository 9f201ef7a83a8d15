import type { MessageAddressObject } from "imapflow";
import { safeDisplayName } from "../../common/addresses";
import { withoutBidiOverrides } from "../../common/html/withoutInvisibleChars";
import type { EmailAddress } from "../../common/records/messages";
import { PEOPLE_MAX } from "../../core/mail/addressLists";

/*
 * Texts and people from a header, as lists show them. A sender can put a hundred thousand words there, which would stall
 * the window.
 */

const TEXT_MAX = 2000;
/** Longer ones don't work. They are left out, since a shortened one could be somebody else's. */
const ADDRESS_MAX = 320;

export const toListedText = (text = ""): string => withoutBidiOverrides(text.slice(0, TEXT_MAX));

export const toListedPeople = (people: readonly MessageAddressObject[] = []): EmailAddress[] =>
  people
    .slice(0, PEOPLE_MAX)
    .flatMap(({ name, address }) =>
      address && address.length <= ADDRESS_MAX
        ? [{ name: safeDisplayName(name), email: withoutBidiOverrides(address) }]
        : [],
    );
