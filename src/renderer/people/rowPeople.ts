import { normalizeSender } from "../../common/addresses";
import { addressedIdentity } from "../../common/identities";
import type { Account, FolderRole } from "../../common/records/accounts";
import type { HeaderMap } from "../../common/records/categories";
import type { EmailAddress, MessageSummary } from "../../common/records/messages";
import type { Translate } from "../i18n/useT";

/** The people that a row names: the sender, or the recipients if the user wrote the message. */
export interface RowPeople {
  /** Whether the user wrote the message, sent or not. */
  isOutgoing: boolean;
  names: string[];
  /** Recipients beyond `names`. */
  more: number;
  /** The person whose avatar the row shows. */
  avatar: EmailAddress | null;
  /** The address that the user wrote from; null for received mail. */
  sentFrom: string | null;
}

export type OwnAddresses = ReadonlySet<string>;

type ReceivingAccount = Pick<Account, "email" | "identities">;
type Written = Pick<MessageSummary, "flags" | "from" | "to" | "cc" | "bcc">;

export function isOwnAddress(email: string | null | undefined, own: OwnAddresses): boolean {
  return own.has(normalizeSender(email));
}

function isOutgoing(
  message: Pick<Written, "flags" | "from">,
  own: OwnAddresses,
  folderRole?: FolderRole,
): boolean {
  // Mail in these folders has arrived. Many frauds name the user as their sender.
  const hasArrived = folderRole === "inbox" || folderRole === "spam";
  return (
    folderRole === "sent" ||
    folderRole === "drafts" ||
    message.flags.draft ||
    (!hasArrived && isOwnAddress(message.from?.email, own))
  );
}

function personName({ name, email }: EmailAddress): string {
  return name?.trim() || email.trim();
}

/** All recipients of a message, without duplicates. */
function recipientsOf({ to, cc, bcc }: Pick<Written, "to" | "cc" | "bcc">): EmailAddress[] {
  const byKey = new Map<string, EmailAddress>();
  for (const address of [...to, ...cc, ...(bcc ?? [])]) {
    const key = normalizeSender(address.email) || address.email.trim().toLowerCase();
    if (key && !byKey.has(key)) byKey.set(key, address);
  }
  return [...byKey.values()];
}

export function rowPeople(
  message: Written,
  { own, folderRole, max = 2 }: { own: OwnAddresses; folderRole?: FolderRole; max?: number },
): RowPeople {
  if (!isOutgoing(message, own, folderRole)) {
    const names = message.from ? [personName(message.from)] : [];
    return { isOutgoing: false, names, more: 0, avatar: message.from, sentFrom: null };
  }
  const recipients = recipientsOf(message);
  const named = recipients.slice(0, Math.max(1, max));
  return {
    isOutgoing: true,
    names: named.map(personName),
    more: recipients.length - named.length,
    avatar: recipients[0] ?? null,
    sentFrom: message.from?.email.trim() || null,
  };
}

export function peopleText({ isOutgoing, names, more }: RowPeople, t: Translate): string {
  if (!isOutgoing) return names[0] || t("list.noSender");
  if (names.length === 0) return t("list.noRecipients");
  const joined = names.join(", ");
  return more > 0 ? t("list.toMore", { names: joined, n: more }) : t("list.to", { names: joined });
}

/** The user's address that a message arrived at. */
export function receivedAt(account: ReceivingAccount, message: Written, headers?: HeaderMap | null): string {
  return addressedIdentity(account, message, headers)?.email ?? account.email;
}
