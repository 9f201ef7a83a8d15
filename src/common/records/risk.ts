export type RiskLevel = "none" | "caution" | "danger";

/** `attachment-page`: an attached web page; `urgent-new`: urgent wording from an unknown sender. */
export type RiskReasonCode =
  | "auth-fail"
  | "spam"
  | "lookalike"
  | "name-spoof"
  | "link-ip"
  | "link-mismatch"
  | "shortener"
  | "attachment"
  | "attachment-page"
  | "urgent-new"
  | "reply-to";

export interface RiskReason {
  code: RiskReasonCode;
  /** "none" for what is no warning by itself. */
  level: RiskLevel;
  /** The finding: a domain, a name or a file. For `link-mismatch`, "shown → real". */
  detail?: string;
}

export interface RiskAssessment {
  level: RiskLevel;
  /** Dangers first. */
  reasons: RiskReason[];
}
