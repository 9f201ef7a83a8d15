import { escapeHtml } from "../../../common/escapeHtml";
import type { SignatureDetails, SignatureImage } from "../../../common/records/accounts";

export const DEFAULT_SIGNATURE_ACCENT = "#6c4bd8";
export const TEXT_COLOUR = "#2b2b33";
export const MUTED_COLOUR = "#5f6270";

/** The labels in front of the contact details. */
export type SignatureLabels = Record<"phone" | "mobile" | "email" | "website", string>;

interface Entry {
  html: string;
  text: string;
}

/** The details of a signature, cleaned and ready to be laid out. */
export interface SignatureParts {
  accent: string;
  name: string;
  jobLine: string;
  company: string;
  contacts: Entry[];
  address: string;
  social: Entry[];
  disclaimer: string;
  logo: SignatureImage | null;
  photo: SignatureImage | null;
}

type SocialNetwork = keyof SignatureDetails["social"];

const SOCIAL: readonly { id: SocialNetwork; label: string; profileUrlPrefix: string }[] = [
  { id: "linkedin", label: "LinkedIn", profileUrlPrefix: "https://www.linkedin.com/in/" },
  { id: "x", label: "X", profileUrlPrefix: "https://x.com/" },
  { id: "facebook", label: "Facebook", profileUrlPrefix: "https://www.facebook.com/" },
  { id: "instagram", label: "Instagram", profileUrlPrefix: "https://www.instagram.com/" },
  { id: "whatsapp", label: "WhatsApp", profileUrlPrefix: "https://wa.me/" },
];

export const cleanText = (text: string | null | undefined) =>
  (text ?? "").replace(/[\s\u0000-\u001f\u007f]+/g, " ").trim();

export const joined = (texts: string[], separator: string) => texts.filter(Boolean).join(separator);

export function link(url: string, label: string, colour: string): string {
  return `<a href="${escapeHtml(url)}" style="color:${colour};text-decoration:none">${escapeHtml(label)}</a>`;
}

function imageOk(image: SignatureImage | null | undefined): image is SignatureImage {
  return (
    image != null &&
    /^data:image\/(?:png|jpeg|gif);base64,[a-z0-9+/=]+$/i.test(image.dataUrl) &&
    image.width > 0 &&
    image.height > 0
  );
}

function telUrl(text: string): string | null {
  const number = text.replace(/[^\d+]/g, "").replace(/(?!^)\+/g, "");
  return number.replace("+", "").length >= 3 ? `tel:${number}` : null;
}

function websiteUrl(text: string): string | null {
  const typed = cleanText(text);
  if (!typed) return null;
  const isWeb = /^https?:\/\//i.test(typed);
  if (!isWeb && /^[a-z][a-z\d+.-]*:/i.test(typed)) return null;
  const url = URL.parse(isWeb ? typed : `https://${typed}`);
  if (!url || !/^https?:$/.test(url.protocol)) return null;
  if (!url.hostname.includes(".") && url.hostname !== "localhost") return null;
  const bare = url.pathname === "/" && !url.search && !url.hash;
  return bare ? url.href.replace(/\/$/, "") : url.href;
}

const websiteLabel = (url: string) => url.replace(/^https?:\/\//i, "").replace(/\/$/, "");

function socialUrl({ id, profileUrlPrefix }: (typeof SOCIAL)[number], text: string): string | null {
  const typed = cleanText(text);
  if (!typed) return null;
  if (/^https?:\/\//i.test(typed)) return websiteUrl(typed);
  if (id === "whatsapp") {
    const digits = typed.replace(/\D/g, "");
    return digits.length >= 6 ? profileUrlPrefix + digits : null;
  }
  const handle = typed.replace(/^@/, "");
  if (/^[\w.-]{1,100}$/.test(handle)) return profileUrlPrefix + handle;
  return typed.includes(".") ? websiteUrl(typed) : null;
}

function contactEntries(details: SignatureDetails, accent: string, labels: SignatureLabels): Entry[] {
  const entry = (label: string, shown: string, html: string): Entry => ({
    html: `${escapeHtml(label)}&nbsp;${html}`,
    text: `${label} ${shown}`,
  });
  const entries: Entry[] = [];
  for (const kind of ["phone", "mobile"] as const) {
    const number = cleanText(details[kind]);
    const url = telUrl(number);
    if (number)
      entries.push(entry(labels[kind], number, url ? link(url, number, TEXT_COLOUR) : escapeHtml(number)));
  }
  const email = cleanText(details.email);
  if (/^[^\s@<>"]+@[^\s@<>"]+$/.test(email)) {
    entries.push(entry(labels.email, email, link(`mailto:${email}`, email, accent)));
  }
  const site = websiteUrl(details.website);
  if (site) {
    const label = websiteLabel(site);
    entries.push(entry(labels.website, label, link(site, label, accent)));
  }
  return entries;
}

export function toSignatureParts(details: SignatureDetails, labels: SignatureLabels): SignatureParts {
  const typedAccent = cleanText(details.accent).toLowerCase();
  const accent = /^#[\da-f]{6}$/.test(typedAccent) ? typedAccent : DEFAULT_SIGNATURE_ACCENT;
  return {
    accent,
    name: cleanText(details.fullName),
    jobLine: joined([cleanText(details.jobTitle), cleanText(details.department)], " · "),
    company: cleanText(details.company),
    contacts: contactEntries(details, accent, labels),
    address: cleanText(details.address),
    social: SOCIAL.flatMap((network) => {
      const url = socialUrl(network, details.social?.[network.id] ?? "");
      return url ? { html: link(url, network.label, accent), text: `${network.label}: ${url}` } : [];
    }),
    disclaimer: (details.disclaimer ?? "").replace(/\r\n?/g, "\n").trim().slice(0, 1000),
    logo: imageOk(details.logo) ? details.logo : null,
    photo: imageOk(details.photo) ? details.photo : null,
  };
}
