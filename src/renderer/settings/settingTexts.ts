import type { MessageKey } from "../../common/i18n/english";
import type { SettingsSection } from "../store/settingsSections";
import type { ViewState } from "../store/state";

interface Texts {
  label: MessageKey;
  hint?: MessageKey;
  /** Other texts that users may search for. */
  keywords?: readonly MessageKey[];
  /** The setting exists only while this feature is on. */
  feature?: keyof ViewState["features"];
}

/** The search lists a setting under its page. In place of a part, it lists the setting that the part belongs to. */
export type SettingTexts<Id> = Texts & ({ section: SettingsSection } | { partOf: Id });

const describeSettings = <Id extends string>(texts: Record<Id, SettingTexts<NoInfer<Id>>>) => texts;

/**
 * Every setting, in the order in which the search lists equal matches. Its row shows these texts, and the search finds
 * them. The element that shows the setting carries `data-setting` with its key.
 */
export const SETTING_TEXTS = describeSettings({
  language: { section: "general", label: "settings.language" },

  theme: {
    section: "appearance",
    label: "settings.theme",
    keywords: ["settings.theme.dark", "settings.theme.light"],
  },
  glass: { section: "appearance", label: "glass.title", keywords: ["themes.reduceTransparency"] },
  useGlass: { partOf: "glass", label: "glass.toggle", hint: "glass.hint" },
  transparency: { partOf: "glass", label: "glass.transparency", hint: "glass.transparencyHint" },
  reduceTransparency: {
    partOf: "glass",
    label: "themes.reduceTransparencyToggle",
    hint: "themes.reduceTransparencyHint",
  },
  density: { section: "appearance", label: "settings.density" },
  avatarStyle: { section: "appearance", label: "settings.avatarStyle", hint: "settings.avatarStyleHint" },
  readingPane: { section: "appearance", label: "settings.readingPane" },

  accounts: { section: "accounts", label: "settings.accounts" },
  displayName: { partOf: "accounts", label: "settings.displayName" },
  autoDelete: { section: "accounts", label: "settings.autoDelete", hint: "settings.autoDeleteHint" },
  trustedSenders: { partOf: "accounts", label: "settings.trustedSenders" },
  accountColor: { section: "accounts", label: "settings.accountColor", hint: "settings.accountColorHint" },
  accountShortName: { section: "accounts", label: "settings.shortName", hint: "settings.shortNameHint" },
  defaultSendAccount: {
    section: "accounts",
    label: "settings.defaultSendAccount",
    hint: "settings.defaultSendAccountHint",
  },
  identities: {
    section: "accounts",
    label: "settings.identities",
    hint: "settings.identitiesHint",
    keywords: ["settings.addAlias"],
  },
  accountTracking: { section: "accounts", label: "settings.trackingDefault" },
  trackingPixel: { partOf: "accountTracking", label: "settings.trackingPixel" },
  trackLinks: { partOf: "accountTracking", label: "settings.trackLinks" },
  requestMdn: { partOf: "accountTracking", label: "settings.requestMdn" },
  disclosure: { partOf: "accountTracking", label: "settings.disclosure" },

  contactsSync: {
    section: "contacts",
    label: "contacts.sync.title",
    hint: "contacts.sync.hint",
    keywords: ["contacts.suggestions", "contacts.serverUrl"],
  },
  contactsImport: {
    section: "contacts",
    label: "contacts.import.title",
    hint: "contacts.import.formats",
    keywords: ["contacts.export"],
  },
  contactsRemove: { section: "contacts", label: "contacts.remove.title", hint: "contacts.remove.hint" },

  signature: {
    section: "signatures",
    label: "settings.signature",
    hint: "settings.signatureHint",
    keywords: ["sigb.pickDesign", "sigb.logo", "sigb.photo", "sigb.customize"],
  },
  signatureNew: { partOf: "signature", label: "sigb.useNew" },
  signatureReplies: { partOf: "signature", label: "sigb.useReplies" },

  inboxTabs: {
    section: "inbox",
    label: "inbox.tabs",
    hint: "inbox.tabsHint",
    keywords: ["tabs.promotions", "tabs.social", "tabs.updates", "tabs.forums", "tabs.all"],
  },
  showTabs: { partOf: "inboxTabs", label: "inbox.showTabs" },
  whichTabs: { partOf: "inboxTabs", label: "inbox.whichTabs", hint: "inbox.primaryAlways" },
  allTab: { partOf: "inboxTabs", label: "inbox.showAll", hint: "inbox.showAllHint" },
  senderRules: { section: "inbox", label: "inbox.senders", hint: "inbox.sendersHint" },
  labels: {
    section: "inbox",
    label: "inbox.labels",
    hint: "inbox.labelsHint",
    keywords: ["inbox.createLabel"],
  },
  blockedSenders: {
    section: "inbox",
    label: "blocked.title",
    hint: "blocked.hint",
    keywords: ["blocked.unblock", "block.block"],
  },

  remoteImages: { section: "reading", label: "settings.remoteImages", hint: "settings.remoteImagesHint" },
  riskWarnings: {
    section: "reading",
    label: "settings.riskWarnings",
    hint: "settings.riskWarningsHint",
    keywords: ["risk.tag.danger", "risk.banner.danger"],
  },
  darkMail: { section: "reading", label: "settings.darkMail", hint: "settings.darkMailHint" },

  defaultReply: { section: "composing", label: "settings.defaultReply" },
  undoSend: { section: "composing", label: "settings.undoSend", hint: "settings.undoSendHint" },
  composeStyle: {
    section: "composing",
    label: "settings.composeStyle",
    hint: "settings.composeStyleHint",
    keywords: ["editor.font", "editor.size", "editor.colorText"],
  },
  composeFormatting: { partOf: "composeStyle", label: "settings.composeFormatting" },
  templates: { section: "composing", label: "settings.templates", hint: "templates.intro" },

  notifyNewMail: { section: "notifications", label: "settings.notifyNewMail" },
  showCodes: {
    section: "notifications",
    label: "settings.showCodes",
    hint: "settings.showCodesHint",
    keywords: ["notify.copyCode"],
  },
  clearCodes: { partOf: "showCodes", label: "settings.clearCodes" },
  notifyTabs: {
    section: "notifications",
    label: "settings.notifyTabs",
    hint: "settings.notifyTabsHint",
    keywords: ["tabs.updates", "tabs.promotions", "tabs.social", "settings.winOpen"],
  },
  keepRunning: {
    section: "notifications",
    label: "settings.keepRunning",
    hint: "settings.keepRunningHint",
    keywords: ["settings.trayWords"],
  },
  startAtLogin: {
    section: "notifications",
    label: "settings.startAtLogin",
    hint: "settings.startAtLoginHint",
    feature: "startAtLogin",
  },
  vips: { section: "notifications", label: "settings.vips", hint: "settings.vipsHint" },
  vipOnly: { partOf: "vips", label: "settings.vipOnly" },
  trackingToasts: { section: "notifications", label: "settings.trackingToasts" },

  rules: { section: "rules", label: "settings.rules", hint: "rules.intro" },

  trackingUrl: { section: "tracking", label: "settings.trackingUrl", hint: "settings.trackingUrlHint" },

  plugins: { section: "plugins", label: "plugins.title", hint: "plugins.intro" },
  pluginsAccount: {
    section: "plugins",
    label: "plugins.account.signIn",
    hint: "plugins.account.sheetBody",
    keywords: ["plugins.account.signOut"],
  },

  smime: { section: "security", label: "security.smime.title", hint: "security.smime.hint" },
  pgp: { section: "security", label: "security.pgp.title", hint: "security.pgp.hint" },
  appLock: { section: "security", label: "security.lock.title", hint: "security.lock.hint" },
  pin: { partOf: "appLock", label: "security.lock.pinIsSet" },
  lockEnabled: { partOf: "appLock", label: "security.lock.enable" },
  onStartup: { partOf: "appLock", label: "security.lock.onStartup" },
  onMinimize: { partOf: "appLock", label: "security.lock.onMinimize" },
  clearClipboard: { partOf: "appLock", label: "security.lock.clearClipboard" },
  lockIdle: { partOf: "appLock", label: "security.lock.idle" },
  privacy: { section: "security", label: "security.privacy.title", hint: "security.privacy.hint" },
  privacyCrash: { partOf: "privacy", label: "security.privacy.crash" },
  privacyUsage: { partOf: "privacy", label: "security.privacy.usage" },
  privacyPlugins: {
    partOf: "privacy",
    label: "security.privacy.pluginStats",
    hint: "security.privacy.pluginStatsHint",
  },

  updates: { section: "updates", label: "security.updates.title", hint: "security.updates.hint" },
  updatesAutoCheck: { partOf: "updates", label: "security.updates.autoCheck" },
  updatesAutoDownload: {
    partOf: "updates",
    label: "security.updates.autoDownload",
    hint: "security.updates.autoDownloadHint",
  },
  updatesEarly: { partOf: "updates", label: "security.updates.early", hint: "security.updates.earlyHint" },

  reportProblem: {
    section: "feedback",
    label: "report.title",
    hint: "report.settingsBody",
    keywords: ["report.pendingTitle"],
  },
  feedback: { section: "feedback", label: "fr.request", keywords: ["fr.seeRoadmap"] },

  about: { section: "about", label: "settings.nav.about", keywords: ["settings.aboutVersion"] },
  intro: { section: "about", label: "intro.showAgain", keywords: ["intro.welcome", "intro.whatsnew"] },
  whatsNew: { section: "about", label: "whatsNew.open", keywords: ["whatsNew.allTitle"] },
  help: { section: "about", label: "whatsNew.help", keywords: ["whatsNew.howItWorks"] },
});

export type SettingId = keyof typeof SETTING_TEXTS;
