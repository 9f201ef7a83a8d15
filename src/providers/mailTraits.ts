import type { MessageSummary } from "../common/records/messages";
import type { FlagUpdate } from "../common/records/sync";
import { processInTurns } from "../core/turns";

/** Identifies a message without its UID: servers renumber folders, and not all report a copy's new UID. */
export type MailTraits = Pick<MessageSummary, "messageId" | "size" | "date" | "subject">;

/** A message as a plain listing of its folder describes it. */
export type ListedMail = MailTraits & FlagUpdate;

/** A key that is equal only for the same message. */
export const traitsKey = ({ messageId, size, date, subject }: MailTraits) =>
  `${messageId}\n${size}\n${date}\n${legibleSubject(subject)}`;

/**
 * The part of a subject that is the same in the server's list, where other letters can be unreadable, and in the stored
 * row, which has them. In Chinese and Japanese charsets, half of a letter can look like an ASCII letter, but not like a
 * digit.
 */
const legibleSubject = (subject: string) =>
  NOT_ASCII.test(subject) ? subject.replace(NO_DIGIT_OR_SIGN, "") : subject;

const NOT_ASCII = /[^ -~]/;
const NO_DIGIT_OR_SIGN = /[^!-?]+/g;

export const isSameMail = (one: MailTraits, other: MailTraits): boolean =>
  traitsKey(one) === traitsKey(other);

/** Leaves out the size, which some servers merely estimate. Null without a Message-ID. */
const looseKey = (mail: MailTraits) => (mail.messageId === null ? null : traitsKey({ ...mail, size: 0 }));

/** The exact matches for the wanted message, or else the single one that differs only in size. */
export function findClosestMatches<T extends MailTraits>(wanted: MailTraits, found: readonly T[]): T[] {
  const same = found.filter((each) => isSameMail(wanted, each));
  if (same.length > 0) return same;
  const alike = found.filter((each) => each.messageId !== null && looseKey(each) === looseKey(wanted));
  return alike.length === 1 ? alike : [];
}

const PAIR_BATCH_MIN = 500;

/** Pairs each message with its match in the other list, using each match once. The lists can be long. */
export async function pairSameMail<H extends MailTraits, T extends MailTraits>(
  messages: readonly H[],
  candidates: readonly T[],
): Promise<Map<H, T>> {
  const pairs = new Map<H, T>();
  const free = new Set(candidates);
  for (const keyOf of [traitsKey, looseKey]) {
    const found = new Map<string | null, T[]>();
    await processInTurns([...free], PAIR_BATCH_MIN, (batch) => {
      for (const mail of batch) {
        const others = found.get(keyOf(mail));
        if (others) others.push(mail);
        else found.set(keyOf(mail), [mail]);
      }
    });
    found.delete(null);
    await processInTurns(messages, PAIR_BATCH_MIN, (batch) => {
      for (const mail of batch) {
        const match = pairs.has(mail) ? undefined : found.get(keyOf(mail))?.shift();
        if (!match) continue;
        pairs.set(mail, match);
        free.delete(match);
      }
    });
  }
  return pairs;
}
