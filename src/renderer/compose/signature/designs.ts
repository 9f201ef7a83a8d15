import { escapeHtml } from "../../../common/escapeHtml";
import {
  SIGNATURE_DESIGNS,
  type SignatureDesign,
  type SignatureDetails,
  type SignatureImage,
} from "../../../common/records/accounts";
import {
  cleanText,
  joined,
  MUTED_COLOUR,
  type SignatureLabels,
  type SignatureParts,
  TEXT_COLOUR,
  toSignatureParts,
} from "./signatureParts";

/**
 * The signature designs, written so that old mail programs can draw them too: tables, inline styles, and
 * colours that do not follow the reader's theme.
 */

const FONT = "font-family:Arial, Helvetica, sans-serif;";
/** A long address breaks rather than push the signature out of a narrow window. */
const BASE = `${FONT}font-size:13px;line-height:18px;color:${TEXT_COLOUR};padding:0;overflow-wrap:anywhere;`;
const SMALL = `${BASE}font-size:12px;`;

const table = (rows: string) =>
  `<table role="presentation" cellpadding="0" cellspacing="0" border="0" style="border-collapse:collapse;mso-table-lspace:0;mso-table-rspace:0;">${rows}</table>`;
const cell = (style: string, inner: string) => `<td style="${style}">${inner}</td>`;
const row = (cells: string) => `<tr>${cells}</tr>`;
const lines = (items: string[], style: string) => items.map((item) => row(cell(style, item))).join("");

const muted = (text: string) => text && `<span style="color:${MUTED_COLOUR}">${escapeHtml(text)}</span>`;
/** Separators end in a space, where a line can break. */
const DOT = `<span style="color:${MUTED_COLOUR}">&nbsp;· </span>`;
const bar = (accent: string) => `<span style="color:${accent}">&nbsp;| </span>`;

function nameLine(name: string, size: number, colour: string): string {
  if (!name) return "";
  return `<strong style="${FONT}font-size:${size}px;line-height:${size + 5}px;color:${colour};font-weight:bold">${escapeHtml(name)}</strong>`;
}

function picture(image: SignatureImage | null, fallback: string): string {
  if (!image) return "";
  const width = Math.max(1, Math.round(image.width));
  const height = Math.max(1, Math.round(image.height));
  return `<img src="${image.dataUrl}" width="${width}" height="${height}" alt="${escapeHtml(cleanText(image.alt) || fallback)}" style="display:block;width:${width}px;height:${height}px;max-width:${width}px;border:0;outline:none;text-decoration:none">`;
}

const logo = (parts: SignatureParts) => picture(parts.logo, parts.company || "Logo");

interface DetailLook {
  nameSize?: number;
  nameColour?: string;
  boldCompany?: boolean;
}

function details(parts: SignatureParts, look: DetailLook = {}): string[] {
  const { nameSize = 15, nameColour = TEXT_COLOUR, boldCompany = false } = look;
  const company = escapeHtml(parts.company);
  return [
    nameLine(parts.name, nameSize, nameColour),
    muted(parts.jobLine),
    company && (boldCompany ? `<strong style="color:${TEXT_COLOUR}">${company}</strong>` : company),
  ].filter(Boolean);
}

const htmlOf = (entries: { html: string }[]) => entries.map(({ html }) => html);

const contacts = ({ contacts, address, social }: SignatureParts) =>
  [...htmlOf(contacts), muted(address), htmlOf(social).join(DOT)].filter(Boolean);

function disclaimer({ disclaimer }: SignatureParts): string {
  if (!disclaimer) return "";
  const text = disclaimer.split("\n").map(escapeHtml).join("<br>");
  return row(cell(`${FONT}font-size:10px;line-height:14px;color:${MUTED_COLOUR};padding:10px 0 0 0;`, text));
}

function twoColumns(parts: SignatureParts, left: string, right: string): string {
  const below = disclaimer(parts);
  const cell = `<td colspan="${left ? 2 : 1}" style="padding:0">${table(below)}</td>`;
  return table(row(left + right) + (below && row(cell)));
}

const DESIGNS: Record<SignatureDesign, (parts: SignatureParts) => string> = {
  classic: (parts) =>
    table(
      lines([...details(parts, { boldCompany: true }), ...contacts(parts)], BASE) +
        (parts.logo ? row(cell("padding:10px 0 0 0;", logo(parts))) : "") +
        disclaimer(parts),
    ),

  modern(parts) {
    const info = table(lines([...details(parts), ...contacts(parts)], BASE));
    const space = parts.logo ? 14 : 12;
    return twoColumns(
      parts,
      parts.logo ? cell("vertical-align:middle;padding:0 14px 0 0;", logo(parts)) : "",
      cell(`vertical-align:top;padding:0 0 0 ${space}px;border-left:2px solid ${parts.accent};`, info),
    );
  },

  compact(parts) {
    const separator = bar(parts.accent);
    const head = [nameLine(parts.name, 13, TEXT_COLOUR), muted(parts.jobLine), escapeHtml(parts.company)];
    const items = [head, htmlOf(parts.contacts), [muted(parts.address), ...htmlOf(parts.social)]];
    const rows = items.map((item) => joined(item, separator)).filter(Boolean);
    return table(lines(rows, SMALL) + disclaimer(parts));
  },

  photo(parts) {
    const info = table(
      lines([...details(parts), ...contacts(parts)], BASE) +
        (parts.logo ? row(cell("padding:8px 0 0 0;", logo(parts))) : ""),
    );
    return twoColumns(
      parts,
      parts.photo
        ? cell("vertical-align:top;padding:0 16px 0 0;", picture(parts.photo, parts.name || "Photo"))
        : "",
      cell("vertical-align:top;padding:0;", info),
    );
  },

  bold(parts) {
    const look = { nameSize: 18, nameColour: parts.accent, boldCompany: true };
    const info = table(lines([...details(parts, look), ...contacts(parts)], BASE));
    const rule = `padding:0;border-top:3px solid ${parts.accent};font-size:1px;line-height:1px;`;
    return table(
      (parts.logo ? row(cell("padding:0 0 8px 0;", logo(parts))) : "") +
        row(cell(rule, "&nbsp;")) +
        row(cell("padding:8px 0 0 0;", info)) +
        disclaimer(parts),
    );
  },

  minimal(parts) {
    const items = [
      nameLine(parts.name, 13, TEXT_COLOUR),
      muted(joined([parts.jobLine, parts.company], " · ")),
      joined([...htmlOf(parts.contacts), ...htmlOf(parts.social)], DOT),
      muted(parts.address),
    ];
    return table(lines(items.filter(Boolean), SMALL) + disclaimer(parts));
  },
};

function textOf(parts: SignatureParts, design: SignatureDesign): string {
  const nameAndJob = [parts.name, parts.jobLine, parts.company].filter(Boolean);
  const contactTexts = parts.contacts.map(({ text }) => text);
  const short = design === "compact" || design === "minimal";
  const lines = [
    ...(short ? [nameAndJob.join(" | "), contactTexts.join(" | ")] : [...nameAndJob, ...contactTexts]),
    parts.address,
    ...parts.social.map(({ text }) => text),
  ];
  return `${joined(lines, "\n")}\n\n${parts.disclaimer}`.trim();
}

/** Which pictures a design has a place for. */
export const designUses = (design: SignatureDesign) => ({
  logo: design !== "minimal" && design !== "compact",
  photo: design === "photo",
});

export function renderSignature(
  given: SignatureDetails,
  wanted: SignatureDesign,
  labels: SignatureLabels,
): { html: string; text: string } {
  const parts = toSignatureParts(given, labels);
  const design = SIGNATURE_DESIGNS.includes(wanted) ? wanted : "classic";
  const text = textOf(parts, design);
  return { html: text || parts.logo || parts.photo ? DESIGNS[design](parts) : "", text };
}
