import type { DraftTracking } from "./drafts";
import type { IdentityKeyBinding } from "./security";

export type ProviderKind = "imap" | "gmail" | "microsoft";
export type AuthKind = "password" | "oauth";

export interface ServerSettings {
  host: string;
  port: number;
  /** TLS from the first byte; false upgrades by STARTTLS. */
  secure: boolean;
}

/** An account's defaults for the read tracking of new drafts. */
export interface AccountTracking extends DraftTracking {
  enabled: boolean;
  disclosure: boolean;
}

export interface SignatureImage {
  dataUrl: string;
  width: number;
  height: number;
  naturalWidth: number;
  naturalHeight: number;
  alt: string;
  /** Logos only: drawn on a white plate. */
  plate?: boolean;
  /** Logos only: dark artwork on a transparent background. */
  darkOnTransparent?: boolean;
}

export const NO_SIGNATURE_DETAILS = {
  fullName: "",
  jobTitle: "",
  department: "",
  company: "",
  phone: "",
  mobile: "",
  email: "",
  website: "",
  address: "",
  disclaimer: "",
  social: { linkedin: "", x: "", facebook: "", instagram: "", whatsapp: "" },
};

export type SignatureDetails = typeof NO_SIGNATURE_DETAILS & {
  accent: string;
  logo?: SignatureImage | null;
  photo?: SignatureImage | null;
};

export const SIGNATURE_DESIGNS = ["classic", "modern", "compact", "photo", "bold", "minimal"] as const;
export type SignatureDesign = (typeof SIGNATURE_DESIGNS)[number];

export interface SignatureLogo {
  dataUrl: string;
  alt: string;
  position: "left" | "right" | "top" | "bottom";
  width: number;
}

/** One sending address of an account; exactly one of an account's identities is the default. */
export interface Identity {
  email: string;
  name: string;
  signatureHtml: string;
  isDefault: boolean;
  /** The editor that the signature was made in; "custom" is the text editor. */
  signatureMode?: "designer" | "html" | "custom";
  signatureText?: string;
  /** What the user wrote in the text editor, without the logo; `signatureHtml` is made from both. */
  signatureBody?: string;
  signatureLogo?: SignatureLogo | null;
  /** Absent means both. */
  signatureUse?: { newMessages: boolean; replies: boolean };
  signatureDetails?: SignatureDetails;
  signatureDesign?: SignatureDesign;
  smime?: IdentityKeyBinding | null;
  pgp?: IdentityKeyBinding | null;
}

export interface Account {
  id: string;
  provider: ProviderKind;
  email: string;
  displayName: string;
  authKind: AuthKind;
  /** Absent for accounts whose provider has fixed servers. */
  imap?: ServerSettings;
  smtp?: ServerSettings;
  /** Names the password or tokens in the secret store. */
  secretRef: string;
  identities: Identity[];
  tracking: AccountTracking;
  /** Addresses whose mail loads its pictures and shows no risk warning, unless the sender check fails. */
  trustedSenders: string[];
  color: string;
  /** Empty: derived from the name or address. */
  shortName?: string;
  position: number;
  createdAt: string;
  lastSyncAt: string | null;
  lastSyncError: string | null;
}

export type FolderRole =
  "inbox" | "sent" | "drafts" | "trash" | "spam" | "archive" | "starred" | "important" | "all" | "custom";

/** The folders for unwanted mail. */
export const isTrashOrSpam = (role: FolderRole | null | undefined) => role === "trash" || role === "spam";

export interface Folder {
  id: string;
  accountId: string;
  /** Full path as the server names it, with the server's own separator. */
  remoteId: string;
  name: string;
  /** Full path with "/" between its levels. */
  path: string;
  role: FolderRole;
  parentId: string | null;
  unreadCount: number;
  totalCount: number;
  uidValidity: number | null;
  syncCursor: string | null;
  position: number;
}
