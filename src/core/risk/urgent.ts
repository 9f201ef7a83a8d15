const ENGLISH = [
  "verify (?:your|the) (?:account|identity|email|mailbox|login|information|details)",
  "confirm (?:your|the) (?:account|identity|password|login|details|payment|information)",
  "(?:account|mailbox|card|access) (?:has been|was|will be|is) (?:suspended|locked|limited|restricted|disabled|closed|deactivated|on hold)",
  "(?:update|reenter|re-enter|validate) (?:your )?(?:payment|billing|card|bank) (?:details|information|method|info)",
  "password (?:expires|expired|will expire|reset required)",
  "(?:unusual|suspicious) (?:sign-in|signin|login|activity)",
  "(?:wire|bank) transfer",
  "gift ?cards?",
  "(?:payment|invoice) (?:overdue|failed|declined|pending|required)",
  "(?:seed|recovery) phrase",
];

const THAI = [
  "ยืนยัน(?:บัญชี|ตัวตน|ข้อมูล|รหัส)",
  "บัญชี(?:ของคุณ)?(?:ถูก)?(?:ระงับ|ล็อก|ปิด)",
  "(?:อัปเดต|อัพเดท|ปรับปรุง)ข้อมูล(?:บัญชี|บัตร|การชำระ)",
  "(?:โอนเงิน|ชำระเงิน)(?:ด่วน|ทันที)",
  "รหัสผ่าน(?:หมดอายุ|ของคุณ)",
  "บัตรของขวัญ",
];

const PHRASES = new RegExp(`\\b(?:${ENGLISH.join("|")})\\b|${THAI.join("|")}`, "i");

const URGENT = /\burgent(?:ly)?\b/i;
const DEMAND = /\b(?:payment|transfer|action|response|reply)\b/i;

/** Whether a text presses its reader for money, a password or a quick answer. */
export function soundsUrgent(text: string): boolean {
  if (PHRASES.test(text)) return true;
  return text.split(/[\n\r\u2028\u2029]/).some((line) => {
    const urgent = URGENT.exec(line);
    return urgent !== null && DEMAND.test(line.slice(urgent.index + urgent[0].length));
  });
}
