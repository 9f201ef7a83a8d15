import { cleanAddress, domainOfEmail, normalizeSender } from "../../common/addresses";
import type { BlockKind } from "../../common/records/blocking";
import { FREE_MAIL } from "../risk/hostLists";

const MORE_FREE_MAIL = new Set(
  `hotmail.co.uk hotmail.fr hotmail.de hotmail.it hotmail.es live.co.uk live.fr live.nl msn.com passport.com
   ymail.com rocketmail.com yahoo.co.jp yahoo.co.in yahoo.fr yahoo.de yahoo.it yahoo.es yahoo.ca yahoo.com.br
   me.com mac.com pm.me protonmail.ch tutanota.com tutanota.de tuta.io hushmail.com fastmail.fm inbox.com
   mail.com email.com usa.com gmx.at gmx.ch t-online.de freenet.de arcor.de
   orange.fr wanadoo.fr free.fr laposte.net sfr.fr libero.it virgilio.it tiscali.it
   btinternet.com comcast.net verizon.net sbcglobal.net`
    .trim()
    .split(/\s+/),
);

/** Matches a large webmail service under a country-specific domain. */
const NATIONAL_FREE_MAIL =
  /^(?:gmail|googlemail|yahoo|ymail|hotmail|outlook|live|msn|aol|icloud|gmx|protonmail|proton|yandex|zoho)\.[a-z]{2,3}(?:\.[a-z]{2})?$/;

export function senderDomain(text: string | null | undefined): string {
  return domainOfEmail(cleanAddress(text));
}

export function isFreeMailDomain(text: string): boolean {
  const domain = text.trim().toLowerCase().replace(/^@/, "").replace(/\.$/, "");
  return FREE_MAIL.has(domain) || MORE_FREE_MAIL.has(domain) || NATIONAL_FREE_MAIL.test(domain);
}

/** The pattern to store for a block: a domain, or an address without its plus tag. Null when it can't be blocked. */
export function blockPattern(email: string, kind: BlockKind): string | null {
  if (kind === "address") return normalizeSender(email) || null;
  const domain = senderDomain(email);
  return domain.includes(".") && !isFreeMailDomain(domain) ? domain : null;
}
