import { HOSTS } from "../hosts";
import type { InboxCategory } from "./categories";

export type ThemeMode = "system" | "light" | "dark";
export type AvatarStyle = "classic" | "badge" | "pattern" | "monogram" | "creature";

export const DEFAULT_GLASS_TRANSPARENCY = 60;

/** Every setting with its default. The types below follow from these. */
export const DEFAULT_SETTINGS = {
  theme: "system" as ThemeMode,
  density: "comfortable" as "comfortable" | "compact",
  readingPane: "right" as "right" | "bottom" | "off",
  defaultReplyAll: false,
  images: "block" as "block" | "allow",
  /** How mail is shown in dark mode. */
  darkMail: "adapt" as "adapt" | "light",
  avatarStyle: "classic" as AvatarStyle,
  riskWarnings: true,
  defaultSendAccountId: null as string | null,
  undoSendSeconds: 10,
  notifications: {
    enabled: true,
    /** Only the value false switches an account off. */
    accounts: {} as Record<string, boolean>,
    vipOnly: false,
    vips: [] as string[],
    /** Only the value false switches a tab off. */
    tabs: {} as Partial<Record<InboxCategory, boolean>>,
    /** Shows sign-in codes in notifications. */
    showCodes: true,
    /** Clears a copied sign-in code from the clipboard after a minute. */
    clearCodes: true,
    trackingToasts: true,
    /** Closing the window leaves the program running. */
    keepRunning: true,
    startAtLogin: true,
    trayHintShown: false,
  },
  trackingServiceUrl: HOSTS.tracking as string,
  locale: "en" as "en" | "th",
  appLock: {
    enabled: false,
    onStartup: true,
    onMinimize: false,
    /** 0 or less: never. */
    idleMinutes: 10,
    clearClipboard: false,
  },
  telemetry: {
    crashReports: true,
    usage: false,
    /** Counts of how plug-ins behave in use, sent to their registry. */
    plugins: true,
  },
  updates: { autoCheck: true, autoDownload: true, earlyUpdates: false },
  plugins: { developerMode: false },
  ai: {
    enabled: true,
    /** The maker's gateway, the user's own key, or this computer. */
    mode: "nuvelo" as "nuvelo" | "byok" | "local",
    /** The user has chosen where AI runs. */
    choiceMade: false,
    local: {
      engine: "builtin" as "builtin" | "ollama",
      model: "qwen3-4b-instruct",
      gpu: "auto" as "auto" | "cpu",
      idleMinutes: 10,
      ollamaUrl: "http://127.0.0.1:11434",
      ollamaModel: "",
      ollamaEmbedModel: "",
      speed: "balanced" as "fastest" | "balanced" | "best",
      featureModels: {} as Record<string, string>,
      ollamaFeatureModels: {} as Record<string, string>,
    },
    byok: {
      provider: "anthropic" as "anthropic" | "openai" | "gemini" | "custom",
      model: "",
      baseUrl: "",
      embedModel: "",
      fallbackToNuvelo: false,
    },
    gatewayUrl: HOSTS.ai as string,
    accounts: {} as Record<string, boolean>,
    autoSummaries: true,
    priorityInbox: false,
    index: { enabled: false, accounts: {} as Record<string, boolean> },
    features: {
      summary: true,
      draft: true,
      rewrite: true,
      translate: true,
      nlSearch: true,
      askInbox: true,
      /** Finds tasks, deadlines and meetings in a message. */
      actions: true,
      /** Lets plug-ins ask for summaries and add AI tools. */
      pluginTools: true,
    },
    followUps: true,
    writingStyle: false,
    /** Empty: the language of the window. */
    translateTo: "",
  },
  inbox: {
    tabs: true,
    /** The tabs shown besides primary. */
    categories: ["promotions", "social", "updates"] as InboxCategory[],
    allTab: true,
  },
  /** Empty texts: the editor's own style. */
  compose: { fontFamily: "", fontSize: "", color: "", showFormatting: true },
  /** The glass look: translucent where the system supports it. */
  glass: false,
  /** In percent. */
  glassTransparency: DEFAULT_GLASS_TRANSPARENCY,
  reduceTransparency: false,
};

export type AppSettings = typeof DEFAULT_SETTINGS;
export type NotificationSettings = AppSettings["notifications"];
export type LockSettings = AppSettings["appLock"];
export type TelemetrySettings = AppSettings["telemetry"];
export type UpdateSettings = AppSettings["updates"];
export type InboxTabSettings = AppSettings["inbox"];
export type ComposeSettings = AppSettings["compose"];
export type AiPreferences = AppSettings["ai"];
export type AiLocalSettings = AiPreferences["local"];
export type AiKeySettings = AiPreferences["byok"];
export type AiFeatureSwitches = AiPreferences["features"];
