import {
  BellRing,
  Bug,
  CheckCheck,
  Download,
  FlaskConical,
  Image,
  Inbox,
  KeyRound,
  Leaf,
  ListChecks,
  type LucideIcon,
  MailOpen,
  MessagesSquare,
  Send,
  ShieldMinus,
  Sparkles,
  Trash2,
} from "lucide-react";
import { compareSemver } from "../../common/plugins/versions";
import type { WhatsNewSeen, WhatsNewStatus } from "../../common/records/shell";

interface Feature {
  /** Also the middle part of the keys of its texts. */
  id: string;
  version: string;
  /** Its page in the manual. */
  help: string;
  icon: LucideIcon;
  /** Listed before the other features in "What's new". */
  highlight?: boolean;
  /** Shown at the top of "What's new", with an illustration. */
  announcement?: boolean;
}

/** The features added in each version, oldest first. */
export const FEATURES = [
  { id: "updates", version: "0.1.13", help: "updates", highlight: true, icon: Download },
  { id: "unread", version: "0.1.13", help: "unread", highlight: true, icon: MailOpen },
  { id: "readTracking", version: "0.1.13", help: "read-tracking", highlight: true, icon: CheckCheck },
  { id: "selectAll", version: "0.1.13", help: "select-all", icon: ListChecks },
  { id: "blockSender", version: "0.1.13", help: "block-sender", highlight: true, icon: ShieldMinus },
  { id: "inboxTabs", version: "0.1.13", help: "inbox-tabs", icon: Inbox },
  { id: "notifications", version: "0.1.13", help: "notifications", highlight: true, icon: BellRing },
  { id: "signInCodes", version: "0.1.13", help: "sign-in-codes", highlight: true, icon: KeyRound },
  { id: "trashSpam", version: "0.1.15", help: "trash-spam", highlight: true, icon: Trash2 },
  { id: "autoUpdates", version: "0.1.15", help: "updates", highlight: true, icon: Download },
  { id: "earlyUpdates", version: "0.1.15", help: "updates", icon: FlaskConical },
  { id: "reportProblem", version: "0.1.15", help: "report-a-problem", highlight: true, icon: Bug },
  { id: "pictureSize", version: "0.1.16", help: "picture-size", highlight: true, icon: Image },
  {
    // The new names of the program and its maker.
    id: "kestroVandu",
    version: "0.1.17",
    help: "kestro-vandu",
    highlight: true,
    announcement: true,
    icon: Sparkles,
  },
  // Pictures and attachments that had gone missing when the names changed.
  { id: "picturesBack", version: "0.1.18", help: "kestro-vandu", icon: Image },
  { id: "sentRecipients", version: "0.1.19", help: "sent-mail", highlight: true, icon: Send },
  { id: "conversations", version: "0.1.20", help: "conversations", highlight: true, icon: MessagesSquare },
  { id: "calmerLook", version: "0.1.21", help: "calmer-look", highlight: true, icon: Leaf },
] as const satisfies Feature[];

export type NewFeature = (typeof FEATURES)[number];

/** Assumed for installations that were in use before seen features were recorded. */
const BASELINE: WhatsNewSeen = { version: "0.1.12", ids: [] };
const ROWS_MAX = 6;

/** A pre-release has the same features as its release, and counts as that. */
const byVersion = (a: string, b: string) => compareSemver(a.replace(/^v/, ""), b.replace(/^v/, ""));

const newestOf = (versions: readonly string[]) => versions.toSorted(byVersion).at(-1)!;
const NEWEST = newestOf(FEATURES.map(({ version }) => version));
const EVERYTHING: WhatsNewSeen = { version: NEWEST, ids: FEATURES.map(({ id }) => id) };

export interface News {
  features: NewFeature[];
  version: string;
  /** The state to store once the news is closed; it includes the features that didn't fit. */
  seen: WhatsNewSeen;
}

/**
 * `news` is what to show. `initialSeen` is what to store at once if nothing was stored yet; for a new user, every
 * feature counts as seen.
 */
export function newsFor({ seen: stored, install }: WhatsNewStatus): {
  initialSeen: WhatsNewSeen | null;
  news: News | null;
} {
  const seen = stored ?? (install === "upgrade" ? BASELINE : EVERYTHING);
  const initialSeen = stored ? null : seen;
  const unseen = FEATURES.filter(
    ({ id, version }) => byVersion(version, seen.version) > 0 && !seen.ids.includes(id),
  );
  if (unseen.length === 0) return { initialSeen, news: null };
  const isHighlight = (feature: Feature) => feature.highlight === true;
  const newestFirst = unseen.toSorted((a, b) => byVersion(b.version, a.version));
  const features = [
    ...newestFirst.filter(isHighlight),
    ...newestFirst.filter((feature) => !isHighlight(feature)),
  ].slice(0, ROWS_MAX);
  const version = newestOf(unseen.map((feature) => feature.version));
  const ids = [...new Set([...seen.ids, ...unseen.map(({ id }) => id)])];
  return {
    initialSeen,
    news: { features, version, seen: { version: newestOf([seen.version, version]), ids } },
  };
}

/** All features, newest version first. */
export function featuresByVersion(): { version: string; features: NewFeature[] }[] {
  const versions = [...new Set(FEATURES.map(({ version }) => version))].toSorted(byVersion).reverse();
  return versions.map((version) => ({
    version,
    features: FEATURES.filter((feature) => feature.version === version),
  }));
}
