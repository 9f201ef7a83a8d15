export interface VCard {
  uid: string;
  name: string;
  emails: string[];
  phones: string[];
  company: string;
  photo: string | null;
}

const LINE_OCTETS = 75;
const PHOTO = /^data:image\/(png|jpe?g|gif|webp);base64,/i;

const escapeValue = (text: string) =>
  text.replace(/\\/g, "\\\\").replace(/\n/g, "\\n").replace(/,/g, "\\,").replace(/;/g, "\\;");

/** Cuts a long line into pieces that continue behind a space, never inside a character. */
function fold(line: string): string {
  if (Buffer.byteLength(line) <= LINE_OCTETS) return line;
  const pieces: string[] = [];
  let piece = "";
  let octets = 0;
  for (const char of line) {
    const size = Buffer.byteLength(char);
    if (octets + size > (pieces.length === 0 ? LINE_OCTETS : LINE_OCTETS - 1)) {
      pieces.push(piece);
      piece = "";
      octets = 0;
    }
    piece += char;
    octets += size;
  }
  pieces.push(piece);
  return pieces.join("\r\n ");
}

/** Family, given and middle name, prefix and suffix, guessed from a display name. */
function nameParts(name: string): string[] {
  const words = name.includes("@") ? [] : name.split(/\s+/).filter((word) => word);
  const family = words.length > 1 ? (words.pop() ?? "") : "";
  const [given = "", ...middle] = words;
  return [family, given, middle.join(" "), "", ""];
}

function photoLine(photo: string | null): string[] {
  const type = PHOTO.exec(photo ?? "");
  if (!photo || !type) return [];
  const name = type[1]?.toUpperCase() === "JPG" ? "JPEG" : type[1]?.toUpperCase();
  return [`PHOTO;ENCODING=b;TYPE=${name}:${photo.slice(type[0].length)}`];
}

/** One card as vCard 3.0. */
export function writeVCard(card: VCard): string {
  const name = card.name || card.emails[0] || "";
  const lines = [
    "BEGIN:VCARD",
    "VERSION:3.0",
    `UID:${escapeValue(card.uid)}`,
    `FN:${escapeValue(name)}`,
    `N:${nameParts(name).map(escapeValue).join(";")}`,
    ...card.emails.map((email, i) => `EMAIL;TYPE=INTERNET${i === 0 ? ",PREF" : ""}:${email}`),
    ...card.phones.map((phone) => `TEL:${escapeValue(phone)}`),
    ...(card.company ? [`ORG:${escapeValue(card.company)}`] : []),
    ...photoLine(card.photo),
    "END:VCARD",
  ];
  return `${lines.map(fold).join("\r\n")}\r\n`;
}
