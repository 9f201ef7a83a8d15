/**
 * The words in addresses and subjects that distinguish notifications from promotions. A hyphen in an address
 * word is optional.
 */

/** Matches a whole local part that is one of the words; "(s)" marks an optional plural. */
function wholeLocalPart(words: string): RegExp {
  return new RegExp(`^(?:${localWords(words)})$`);
}

function localWords(words: string): string {
  return words.trim().split(/\s+/).join("|").replaceAll("(s)", "s?").replaceAll("-", "[-_.]?");
}

const UPDATES_LOCAL = wholeLocalPart(String.raw`
  no-reply noreply\d* do-not-reply donotreply notification(s) notify alert(s) receipt(s) invoice(s) billing
  payment(s) order(s) order-update shipping shipment-tracking delivery tracking security
  accounts?|account-security verify verification auth confirm(?:ation)? reservation(s) booking(s) ticket(s)
  statement(s) support help service system automated mailer-daemon postmaster calendar-notification jira
  build(s) ci
`);

const NOTICE_TOKEN = new RegExp(
  `(?:^|[-_.+])(?:${localWords("no-reply notification(s) alert(s) receipt(s) billing order(s) shipping security")})(?:[-_.+]|$)`,
);

/** Local parts (the part of an address before the "@") that are typical of marketing. */
export const PROMO_LOCAL = wholeLocalPart(`
  news|newsletter(s) marketing offer(s) deal(s) promo|promotion(s) sale(s) shop store hello hi hey team info
  email emails mail update(s) digest weekly event(s) reward(s) loyalty member(s) vip club special(s)
  discount(s) store-news campaign(s)
`);

/** Local parts that name a task, such as billing, and not a person. */
export const ROLE_LOCAL = wholeLocalPart(`
  billing receipt(s) invoice(s) order(s) order-update(s) shipping shipment(s) tracking|tracking-updates
  delivery notification(s) alert(s) security statement(s) payment(s) booking(s) reservation(s)
`);

export function isNoticeLocalPart(local: string): boolean {
  return UPDATES_LOCAL.test(local) || NOTICE_TOKEN.test(local);
}

/** A pattern written over several lines. */
const phrases = (pattern: string) => new RegExp(pattern.replace(/\n\s*/g, ""), "i");

const UPDATES_WORDS = phrases(String.raw`
  \b(?:receipt|invoice|order|shipped|shipping|delivery|delivered|your account|password|verify|sign[- ]?in
  |log[- ]?in|statement|payment|paid|booking|reservation|confirm(?:ed|ation)?|ticket|itinerary|appointment
  |renewal|subscription|one[- ]time (?:code|password)|otp|2fa|mfa|refund|bill|due|reminder|notification)\b
  |\btracking (?:number|info)
  |out for delivery|verification code|security alert|ใบเสร็จ|คำสั่งซื้อ|รหัสยืนยัน|การจัดส่ง
`);

const PROMO_WORDS = phrases(String.raw`
  \b(?:sale|deals?|promo|promotion|promocode|offers?|exclusive|newsletter|last chance
  |ends (?:today|tonight|soon)|shop now|webinar|gift (?:card|guide)|clearance|special (?:offer|price))\b
  |\b(?:discount|coupon|save (?:up to|[0-9$€£฿]))
  |[0-9]{1,3}\s?%\s?off|free shipping|limited[- ]time|new arrivals|black friday|cyber monday|flash sale
  |ลดราคา|โปรโมชั่น|ส่วนลด
`);

const SECURITY_WORDS = /security|password|verification|verify|sign[- ]?in|log[- ]?in|code|รหัส/i;

export function isTransactional(subject: string): boolean {
  if (UPDATES_WORDS.test(subject)) return true;
  const update = subject.search(/\bupdated?\b/i);
  return update >= 0 && /\bterms\b/i.test(subject.slice(update));
}

export const isPromotional = (subject: string): boolean => PROMO_WORDS.test(subject);

export const isSecurityNotice = (subject: string): boolean =>
  isTransactional(subject) && SECURITY_WORDS.test(subject);
