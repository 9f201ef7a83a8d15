import { escapeText, foldLine } from "../../common/contentLines";
import type { ContactInput } from "../../common/records/contacts";

export interface VCard extends Pick<ContactInput, "name" | "emails" | "phones" | "company" | "photo"> {
  uid: string;
}

const PHOTO = /^data:image\/(png|jpe?g|gif|webp);base64,/i;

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
    `UID:${escapeText(card.uid)}`,
    `FN:${escapeText(name)}`,
    `N:${nameParts(name).map(escapeText).join(";")}`,
    ...card.emails.map((email, i) => `EMAIL;TYPE=INTERNET${i === 0 ? ",PREF" : ""}:${email}`),
    ...card.phones.map((phone) => `TEL:${escapeText(phone)}`),
    ...(card.company ? [`ORG:${escapeText(card.company)}`] : []),
    ...photoLine(card.photo),
    "END:VCARD",
  ];
  return `${lines.map(foldLine).join("\r\n")}\r\n`;
}
