import type { Translate } from "../i18n/useT";
import { useAccount } from "../people/usePeople";

/** The labels and colours for attendees' responses. */

export function partstatText(partstat: string, t: Translate): string {
  switch (partstat) {
    case "NEEDS-ACTION":
    case "ACCEPTED":
    case "DECLINED":
    case "TENTATIVE":
    case "DELEGATED":
      return t(`invite.partstat.${partstat}`);
    default:
      return "";
  }
}

/** An attendee's response to an invitation, worded for use inside a sentence. */
export function partstatInSentence(partstat: string, t: Translate): string {
  if (partstat === "TENTATIVE") return t("invite.tentatively");
  const said = partstat === "NEEDS-ACTION" ? "" : partstatText(partstat, t);
  return said.toLowerCase() || t("invite.repliedTo");
}

export const PARTSTAT_CLASS: Record<string, string> = {
  ACCEPTED: "bg-success-soft text-success",
  DECLINED: "bg-danger-soft text-danger",
  TENTATIVE: "bg-caution-soft text-caution",
};

export function useIdentityEmails(accountId: string): Set<string> {
  const account = useAccount(accountId);
  return new Set(account?.identities.map(({ email }) => email.toLowerCase()));
}
