import type { MessageSummary } from "../common/records/messages";
import type { FlagUpdate } from "../common/records/sync";
import { processInTurns } from "../core/turns";

/** Identifies a message without its UID: servers renumber folders, and not all report a copy's new UID. */
export type MailTraits = Pick<MessageSummary, "messageId" | "size" | "date" | "subject">;

/** A message as a plain listing of its folder describes it. */
export type ListedMail = MailTraits & FlagUpdate;

/**
 * A key that is equal only for the same message. Of the subject it has the ASCII letters: the others can be unreadable in
 * the server's list, while the stored row has them.
 */
export const traitsKey = ({ messageId, size, date, subject }: MailTraits) =>
  `${messageId}\n${size}\n${date}\n${subject.replace(NOT_ASCII, "")}`;

const NOT_ASCII = /[^ -~]+/g;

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
