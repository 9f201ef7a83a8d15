import {
  Bell,
  BookOpen,
  Contact,
  Eye,
  Funnel,
  Info,
  Lightbulb,
  type LucideIcon,
  Palette,
  Puzzle,
  RefreshCw,
  Send,
  Shield,
  Signature,
  SlidersHorizontal,
  Tags,
  UsersRound,
} from "lucide-react";
import { type ComponentType, lazy } from "react";
import { FeedbackPage } from "../feedback/FeedbackPage";
import type { SettingsSection } from "../store/settingsSections";
import type { ViewState } from "../store/state";
import { UpdatesPage } from "../updates/UpdatesPage";
import { AboutPage } from "./about/AboutPage";
import { AccountsPage } from "./accounts/AccountsPage";
import { AppearancePage } from "./appearance/AppearancePage";
import { ComposingPage } from "./composing/ComposingPage";
import { ContactsPage } from "./contacts/ContactsPage";
import { GeneralPage } from "./general/GeneralPage";
import { InboxPage } from "./inbox/InboxPage";
import { NotificationsPage } from "./notifications/NotificationsPage";
import { ReadingPage } from "./reading/ReadingPage";
import { RulesPage } from "./rules/RulesPage";
import { SecurityPage } from "./security/SecurityPage";
import { TrackingPage } from "./tracking/TrackingPage";

/** One page of the settings. Its title is the text `settings.nav.` followed by its id. */
export interface Section {
  id: SettingsSection;
  icon: LucideIcon;
  Page: ComponentType;
  /** The page exists only while this feature is on. */
  feature?: keyof ViewState["features"];
}

/** Loaded on demand, since it pulls in the text editor. */
const SignaturesPage = lazy(async () => ({
  default: (await import("./signatures/SignaturesPage")).SignaturesPage,
}));
/** Loaded on demand, since most builds run no plug-ins. */
const PluginsSettings = lazy(async () => ({
  default: (await import("../plugins/settings/PluginsSettings")).PluginsSettings,
}));

/** Every page of the settings, in the order of the navigation. */
export const SECTIONS: readonly Section[] = [
  { id: "general", icon: SlidersHorizontal, Page: GeneralPage },
  { id: "appearance", icon: Palette, Page: AppearancePage },
  { id: "accounts", icon: UsersRound, Page: AccountsPage },
  { id: "contacts", icon: Contact, Page: ContactsPage },
  { id: "signatures", icon: Signature, Page: SignaturesPage },
  { id: "inbox", icon: Tags, Page: InboxPage },
  { id: "reading", icon: BookOpen, Page: ReadingPage },
  { id: "composing", icon: Send, Page: ComposingPage },
  { id: "notifications", icon: Bell, Page: NotificationsPage },
  { id: "rules", icon: Funnel, Page: RulesPage },
  { id: "tracking", icon: Eye, Page: TrackingPage },
  { id: "plugins", icon: Puzzle, Page: PluginsSettings, feature: "plugins" },
  { id: "security", icon: Shield, Page: SecurityPage },
  { id: "updates", icon: RefreshCw, Page: UpdatesPage },
  { id: "feedback", icon: Lightbulb, Page: FeedbackPage },
  { id: "about", icon: Info, Page: AboutPage },
];
