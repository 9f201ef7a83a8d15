import { refusedPeople } from "../../../common/i18n/refusedPeople";
import { attachmentSize, estimateMessageSize, formatSize, rawFromBase64 } from "../../../common/messageSize";
import type { Draft, DraftAttachment, SendErrorNote } from "../../../common/records/drafts";
import type { SizeLimit } from "../../../common/records/sync";
import type { Translate } from "../../i18n/useT";
import { pictureSizes } from "../pagePictures";

const NEAR_LIMIT = 0.9;

type SizeVerdict = "ok" | "near" | "over";

interface SizeEstimate {
  body: number;
  /** Encoded sizes, in the order of the attachments. */
  attachments: number[];
  total: number;
}

export interface SizeState {
  estimate: SizeEstimate;
  verdict: SizeVerdict;
  /** The attachment that takes the message over the limit, or -1. */
  crossing: number;
}

/** The file's size in bytes; null until it has been measured. */
export function knownSize({ size, base64 }: DraftAttachment): number | null {
  return size ?? (base64 ? rawFromBase64(base64) : null);
}

function sizeVerdict(total: number, limit: number): SizeVerdict {
  if (limit <= 0) return "ok";
  if (total > limit) return "over";
  return total >= NEAR_LIMIT * limit ? "near" : "ok";
}

function crossingAttachment({ body, attachments }: SizeEstimate, limit: number): number {
  if (body > limit) return -1;
  let total = body;
  return attachments.findIndex((size) => (total += size) > limit);
}

/** The position of the largest attachment, or -1. */
export function largestAttachment({ attachments }: SizeEstimate): number {
  return attachments.indexOf(Math.max(...attachments));
}

type Measured = Pick<Draft, "html" | "text" | "attachments">;

export function sizeState({ html, text, attachments }: Measured, limit: SizeLimit | null): SizeState {
  const estimate = estimateMessageSize({ html, text, attachments: attachments.map(knownSize) });
  // The HTML holds only references to its embedded pictures.
  const pictures = pictureSizes(html).reduce((sum, bytes) => sum + attachmentSize(bytes), 0);
  estimate.body += pictures;
  estimate.total += pictures;
  const verdict = limit ? sizeVerdict(estimate.total, limit.bytes) : "ok";
  const crossing = limit && verdict === "over" ? crossingAttachment(estimate, limit.bytes) : -1;
  return { estimate, verdict, crossing };
}

type Server = Pick<SizeLimit, "provider" | "domain">;

function providerName({ provider, domain }: Server, t: Translate, startsSentence: boolean): string {
  return provider ?? t(startsSentence ? "size.serverOfStart" : "size.serverOf", { domain: domain ?? "" });
}

export function meterText(total: number, { bytes, source }: SizeLimit, t: Translate): string {
  const values = { size: formatSize(total), limit: formatSize(bytes) };
  return t(source === "estimated" ? "size.meterEstimated" : "size.meter", values);
}

export function meterTitle(limit: SizeLimit, t: Translate): string {
  const values = { provider: providerName(limit, t, true), limit: formatSize(limit.bytes) };
  return t(limit.source === "estimated" ? "size.meterTitleEstimated" : "size.meterTitle", values);
}

/** Says that the message exceeds the size limit. */
export function overText(total: number, limit: SizeLimit, t: Translate): string {
  const estimated = limit.source === "estimated";
  return t(estimated ? "size.overEstimated" : "size.over", {
    size: formatSize(total),
    provider: providerName(limit, t, !estimated),
    limit: formatSize(limit.bytes),
  });
}

/** Explains why the last send failed. */
export function draftNoteText(note: SendErrorNote, t: Translate): string {
  if (note.kind === "interrupted") return t("send.interruptedNote");
  if (note.kind === "changed-elsewhere" || note.kind === "outdated") return t(`error.letter-${note.kind}`);
  if (note.kind === "rejected") {
    const who = refusedPeople(t, note);
    return note.detail
      ? t("send.rejectedReply", { who, reply: note.detail })
      : t("send.rejectedNote", { who });
  }
  const values = { provider: providerName(note, t, true), size: formatSize(note.sizeBytes) };
  return note.limitBytes
    ? t("size.draftNote", { ...values, limit: formatSize(note.limitBytes) })
    : t("size.draftNoteNoLimit", values);
}
