import { normalizeEmail } from "../../common/addresses";

/** Mailbox names of automated senders; a hyphen matches any separator or none. */
const MACHINE_NAMES = new RegExp(
  `^(?:${[
    "no-reply do-not-reply dont-reply info-no-reply",
    "mailer-daemon postmaster mail-delivery-system mail-delivery-subsystem",
    "notifications? notify alerts? automated auto-mailer auto-confirm robot daemon",
    "newsletters? news marketing promotions? listserv unsubscribe",
  ]
    .join(" ")
    .replaceAll("-", "[-_.]?")
    .replaceAll(" ", "|")})$`,
);

const MACHINE_PATTERNS =
  /^(?:noreply[0-9]*|bounces?|bounces?[-+].*|.*[-+]bounces?|reply[-_.]?[0-9a-f]{8,}|[0-9a-f]{20,})$/;

const NO_REPLY_TOKEN = /(?:^|[-_.+])(?:no[-_.]?reply|donotreply|do[-_.]not[-_.]reply)(?:[-_.+]|$)/;

/** Names of the subdomains that services send bulk mail from, as in "news.shop.example". */
const BULK_SUBDOMAIN = new RegExp(
  `^(?:${[
    "bounce bounces",
    "mail email mailer news newsletter info marketing updates notifications? alerts?",
    "em[0-9]* mg sg ses mta mkt mktg crm edm mailing lists",
    "e[0-9]+",
  ]
    .join(" ")
    .replaceAll(" ", "|")})$`,
);

/** Whether an address belongs to an automated sender; an invalid address counts as one. */
export function isBulkAddress(email: string): boolean {
  const address = normalizeEmail(email);
  if (!address) return true;
  const at = address.lastIndexOf("@");
  const local = address.slice(0, at);
  if (MACHINE_NAMES.test(local) || MACHINE_PATTERNS.test(local) || NO_REPLY_TOKEN.test(local)) return true;
  const subdomain =
    address
      .slice(at + 1)
      .split(".")
      .at(-3) ?? "";
  return BULK_SUBDOMAIN.test(subdomain) && (/^[a-z0-9]{12,}$/.test(local) || /[0-9]{6}/.test(local));
}
