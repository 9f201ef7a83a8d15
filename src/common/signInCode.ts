interface SignInCode {
  /** Four to eight letters and digits, without separators. */
  code: string;
  in: "subject" | "text";
}

interface Span {
  start: number;
  end: number;
}

/** A phrase that is more characters away than this says nothing about a number. */
const WINDOW = 80;
const TEXT_MAX = 3000;

const KINDS =
  "verification|verify|security|sign[- ]?in|log[- ]?in|access|authentication|auth|confirmation|one[- ]time|single[- ]use|2fa|two[- ](?:factor|step)|otp|activation";

const CODE_PHRASE = new RegExp(
  [
    `\\b(?:${KINDS})\\s+(?:code|pin|passcode|password|number)s?\\b`,
    "\\bpass ?codes?\\b",
    "\\botp\\b",
    "\\bone[- ]time (?:password|pin)\\b",
    "\\byour (?:\\w+ )?code\\b",
    "\\bcode (?:is\\b|:)",
    "\\bis your (?:\\w+ ){0,3}(?:code|pin|otp|passcode)\\b",
    "\\bas your (?:\\w+ ){0,3}(?:code|pin|otp|passcode|password)\\b",
    "รหัส\\s*(?:ยืนยัน|otp|ผ่านครั้งเดียว|เข้าสู่ระบบ|ความปลอดภัย|ใช้ครั้งเดียว|เพื่อยืนยัน)",
    "ยืนยันตัวตน",
  ].join("|"),
  "gi",
);

/** Words that show that a nearby number is not a code. */
const NOT_A_CODE = new RegExp(
  "\\b(?:order|tracking|track|parcel|shipment|invoice|receipt|ref|reference|booking|reservation|ticket|case|" +
    "account no|account number|acct|customer(?: id| no)?|member(?:ship)?|policy|serial|model|sku|item|product|" +
    "phone|tel|mobile|call|fax|zip|postal|post code|postcode|promo|coupon|discount|voucher|referral|gift|room|" +
    "flight|seat|amount|total|price|balance|paid|payment)\\b|" +
    "คำสั่งซื้อ|พัสดุ|ไปรษณีย์|เบอร์|โทร|ส่วนลด|คูปอง|สมาชิก|สินค้า|เลขที่|ยอด|บาท|อ้างอิง|ใบแจ้งหนี้|ใบเสร็จ",
  "gi",
);

const CODE_END = "(?![A-Za-z0-9/_]|[.,:-][0-9])";
const CANDIDATE = new RegExp(
  `(?<![A-Za-z0-9+#$€£¥฿/.,_-])(?:[A-Z]-)?((?:[0-9]{3}[ -][0-9]{3}|[0-9]{4,8}|(?=[A-Z]*[0-9])(?=[0-9]*[A-Z])[A-Z0-9]{6,8})${CODE_END})`,
  "g",
);

const YEAR = /^(?:19|20)\d\d$/;
const REPEATED_DIGIT = /^(\d)\1{4,}$/;
const MONEY_BEFORE = /(?:[$€£¥฿]|thb|usd|eur|rs\.?)\s?$/i;
const MONEY_AFTER = /^\s?(?:%|บาท|thb|usd|eur|baht|฿)/i;
const DIGIT_BEFORE = /\d[ -]?$/;
const DIGIT_AFTER = /^[ -]?\d/;

const CODE_SUBJECT =
  /\b(?:code|otp|passcode|verif\w*|sign[- ]?in|log[- ]?in|2fa|two[- ](?:factor|step))\b|รหัส|ยืนยัน|เข้าสู่ระบบ/i;

function findSpans(pattern: RegExp, text: string): Span[] {
  return Array.from(text.matchAll(pattern), (match) => ({
    start: match.index,
    end: match.index + match[0].length,
  }));
}

const distance = (a: Span, b: Span) => Math.max(0, a.start - b.end, b.start - a.end);

/** The most likely code in a text. */
function findIn(raw: string): string | undefined {
  const text = raw.replace(/\s+/g, " ").slice(0, TEXT_MAX);
  const phrases = findSpans(CODE_PHRASE, text);
  if (phrases.length === 0) return undefined;
  const blockers = findSpans(NOT_A_CODE, text);

  let best: { code: string; away: number } | undefined;
  for (const match of text.matchAll(CANDIDATE)) {
    const span = { start: match.index, end: match.index + match[0].length };
    const code = match[1]!.replace(/[ -]/g, "");
    if (YEAR.test(code) || REPEATED_DIGIT.test(code) || isPriceOrLongerNumber(text, span)) continue;
    const away = Math.min(...phrases.map((phrase) => distance(phrase, span)));
    const reach = Math.max(12, away + 25);
    const blocked = blockers.some((blocker) => blocker.end <= span.start && distance(blocker, span) <= reach);
    if (away <= WINDOW && !blocked && (!best || away < best.away)) best = { code, away };
  }
  return best?.code;
}

/** Whether the digits belong to a price or to a longer number. */
function isPriceOrLongerNumber(text: string, { start, end }: Span): boolean {
  return (
    MONEY_BEFORE.test(text.slice(Math.max(0, start - 5), start)) ||
    MONEY_AFTER.test(text.slice(end, end + 6)) ||
    DIGIT_BEFORE.test(text.slice(Math.max(0, start - 2), start)) ||
    DIGIT_AFTER.test(text.slice(end, end + 2))
  );
}

/** Whether a subject suggests that the mail contains a sign-in code. */
export function looksLikeCodeMail(subject: string): boolean {
  return subject !== "" && (subject.search(CODE_PHRASE) >= 0 || CODE_SUBJECT.test(subject));
}

/** The code in a sign-in mail, or null. */
export function findSignInCode({
  subject,
  text,
}: {
  subject: string;
  text?: string | null;
}): SignInCode | null {
  const inSubject = subject && findIn(subject);
  if (inSubject) return { code: inSubject, in: "subject" };
  if (!text) return null;
  let code = findIn(text);
  if (!code && looksLikeCodeMail(subject)) {
    code = findIn(`${subject} : ${text.replace(/\s+/g, " ").slice(0, 200)}`);
  }
  return code ? { code, in: "text" } : null;
}
