import { HOSTS } from "../hosts";
import type { InboxCategory } from "./categories";

export interface NotificationSettings {
  enabled: boolean;
  /** Only the value false switches an account off. */
  accounts: Record<string, boolean>;
  vipOnly: boolean;
  vips: string[];
  /** Only the value false switches a tab off. */
  tabs: Partial<Record<InboxCategory, boolean>>;
  /** Shows sign-in codes in notifications. */
  showCodes: boolean;
  /** Clears a copied sign-in code from the clipboard after a minute. */
  clearCodes: boolean;
  trackingToasts: boolean;
  /** Closing the window leaves the program running. */
  keepRunning: boolean;
  startAtLogin: boolean;
  trayHintShown: boolean;
}

export interface LockSettings {
  enabled: boolean;
  onStartup: boolean;
  onMinimize: boolean;
  /** 0 or less: never. */
  idleMinutes: number;
  clearClipboard: boolean;
}

export interface TelemetrySettings {
  crashReports: boolean;
  usage: boolean;
  /** Counts of how plug-ins behave in use, sent to their registry. */
  plugins: boolean;
}

export interface UpdateSettings {
  autoCheck: boolean;
  autoDownload: boolean;
  earlyUpdates: boolean;
}

export interface PluginDeveloperSettings {
  developerMode: boolean;
}

export interface InboxTabSettings {
  tabs: boolean;
  /** The tabs shown besides primary. */
  categories: InboxCategory[];
  allTab: boolean;
}

export interface ComposeSettings {
  /** Empty texts: the editor's own style. */
  fontFamily: string;
  fontSize: string;
  color: string;
  showFormatting: boolean;
}

export interface AiLocalSettings {
  engine: "builtin" | "ollama";
  model: string;
  gpu: "auto" | "cpu";
  idleMinutes: number;
  ollamaUrl: string;
  ollamaModel: string;
  ollamaEmbedModel: string;
  speed: "fastest" | "balanced" | "best";
  featureModels: Record<string, string>;
  ollamaFeatureModels: Record<string, string>;
}

export interface AiKeySettings {
  provider: "anthropic" | "openai" | "gemini" | "custom";
  model: string;
  baseUrl: string;
  embedModel: string;
  fallbackToNuvelo: boolean;
}

export interface AiFeatureSwitches {
  summary: boolean;
  draft: boolean;
  rewrite: boolean;
  translate: boolean;
  nlSearch: boolean;
  askInbox: boolean;
  /** Finds tasks, deadlines and meetings in a message. */
  actions: boolean;
  /** Lets plug-ins ask for summaries and add AI tools. */
  pluginTools: boolean;
}

export interface AiPreferences {
  enabled: boolean;
  /** The maker's gateway, the user's own key, or this computer. */
  mode: "nuvelo" | "byok" | "local";
  /** The user has chosen where AI runs. */
  choiceMade: boolean;
  local: AiLocalSettings;
  byok: AiKeySettings;
  gatewayUrl: string;
  accounts: Record<string, boolean>;
  autoSummaries: boolean;
  priorityInbox: boolean;
  index: { enabled: boolean; accounts: Record<string, boolean> };
  features: AiFeatureSwitches;
  followUps: boolean;
  writingStyle: boolean;
  /** Empty: the language of the window. */
  translateTo: string;
}

export type ThemeMode = "system" | "light" | "dark";
export type AvatarStyle = "classic" | "badge" | "pattern" | "monogram" | "creature";

export interface AppSettings {
  theme: ThemeMode;
  density: "comfortable" | "compact";
  readingPane: "right" | "bottom" | "off";
  defaultReplyAll: boolean;
  images: "block" | "allow";
  /** How mail is shown in dark mode. */
  darkMail: "adapt" | "light";
  avatarStyle: AvatarStyle;
  riskWarnings: boolean;
  defaultSendAccountId: string | null;
  undoSendSeconds: number;
  notifications: NotificationSettings;
  trackingServiceUrl: string;
  locale: "en" | "th";
  appLock: LockSettings;
  telemetry: TelemetrySettings;
  updates: UpdateSettings;
  plugins: PluginDeveloperSettings;
  ai: AiPreferences;
  inbox: InboxTabSettings;
  compose: ComposeSettings;
  /** The glass look: translucent where the system supports it. */
  glass: boolean;
  /** In percent. */
  glassTransparency: number;
  reduceTransparency: boolean;
}

export const DEFAULT_GLASS_TRANSPARENCY = 60;

export const DEFAULT_SETTINGS: Readonly<AppSettings> = {
  theme: "system",
  density: "comfortable",
  readingPane: "right",
  defaultReplyAll: false,
  images: "block",
  darkMail: "adapt",
  avatarStyle: "classic",
  riskWarnings: true,
  defaultSendAccountId: null,
  undoSendSeconds: 10,
  notifications: {
    enabled: true,
    accounts: {},
    vipOnly: false,
    vips: [],
    tabs: {},
    showCodes: true,
    clearCodes: true,
    trackingToasts: true,
    keepRunning: true,
    startAtLogin: true,
    trayHintShown: false,
  },
  trackingServiceUrl: HOSTS.tracking,
  locale: "en",
  appLock: {
    enabled: false,
    onStartup: true,
    onMinimize: false,
    idleMinutes: 10,
    clearClipboard: false,
  },
  telemetry: { crashReports: true, usage: false, plugins: true },
  updates: { autoCheck: true, autoDownload: true, earlyUpdates: false },
  plugins: { developerMode: false },
  ai: {
    enabled: true,
    mode: "nuvelo",
    choiceMade: false,
    local: {
      engine: "builtin",
      model: "qwen3-4b-instruct",
      gpu: "auto",
      idleMinutes: 10,
      ollamaUrl: "http://127.0.0.1:11434",
      ollamaModel: "",
      ollamaEmbedModel: "",
      speed: "balanced",
      featureModels: {},
      ollamaFeatureModels: {},
    },
    byok: {
      provider: "anthropic",
      model: "",
      baseUrl: "",
      embedModel: "",
      fallbackToNuvelo: false,
    },
    gatewayUrl: HOSTS.ai,
    accounts: {},
    autoSummaries: true,
    priorityInbox: false,
    index: { enabled: false, accounts: {} },
    features: {
      summary: true,
      draft: true,
      rewrite: true,
      translate: true,
      nlSearch: true,
      askInbox: true,
      actions: true,
      pluginTools: true,
    },
    followUps: true,
    writingStyle: false,
    translateTo: "",
  },
  inbox: { tabs: true, categories: ["promotions", "social", "updates"], allTab: true },
  compose: { fontFamily: "", fontSize: "", color: "", showFormatting: true },
  glass: false,
  glassTransparency: DEFAULT_GLASS_TRANSPARENCY,
  reduceTransparency: false,
};
