import * as accounts from "./accounts";
import * as ai from "./ai";
import * as attachments from "./attachments";
import * as bodies from "./bodies";
import type { StoreOptions } from "./connection";
import * as draftPictures from "./draftPictures";
import * as drafts from "./drafts";
import * as embeddings from "./embeddings";
import * as folders from "./folders";
import * as invites from "./invites";
import * as keys from "./keys";
import * as listings from "./listings";
import * as messages from "./messages";
import * as outbox from "./outbox";
import * as people from "./people";
import * as plugins from "./plugins";
import * as queuedMessages from "./queuedMessages";
import * as rules from "./rules";
import * as search from "./search";
import * as settings from "./settings";
import * as snippets from "./snippets";
import * as snoozes from "./snoozes";
import { Store } from "./store";
import * as storedPaths from "./storedPaths";
import * as templates from "./templates";
import * as tracking from "./tracking";

/**
 * The store as the rest of the program sees it: every query, one file a subject. All calls are
 * synchronous and share one thread with the window, so each must be quick.
 */
export class MailDb extends Store {
  listAccounts = this.on(accounts.listAccounts);
  getAccount = this.on(accounts.getAccount);
  upsertAccount = this.on(accounts.upsertAccount);
  deleteAccount = this.on(accounts.deleteAccount);
  setAccountSync = this.on(accounts.setAccountSync);

  listFolders = this.on(folders.listFolders);
  getFolder = this.on(folders.getFolder);
  findFolderByRole = this.on(folders.findFolderByRole);
  upsertFolders = this.on(folders.upsertFolders);
  renameFolder = this.on(folders.renameFolder);
  setFolderCursor = this.on(folders.setFolderCursor);
  recountFolder = this.on(folders.recountFolder);
  deleteFolder = this.on(folders.deleteFolder);

  upsertMessages = this.on(messages.upsertMessages);
  setFlags = this.on(messages.setFlags);
  moveMessages = this.on(messages.moveMessages);
  getMessage = this.on(messages.getMessage);
  getMessages = this.on(messages.getMessages);
  sortByFolder = this.on(messages.sortByFolder);
  foldersHolding = this.on(messages.foldersHolding);
  findByRemoteId = this.on(messages.findByRemoteId);
  findByMessageId = this.on(messages.findByMessageId);
  listByMessageId = this.on(messages.listByMessageId);
  oldestMessageDate = this.on(messages.oldestMessageDate);
  setRemoteId = this.on(messages.setRemoteId);
  setSnippet = this.on(messages.setSnippet);
  setThreadId = this.on(messages.setThreadId);
  deleteMessages = this.on(messages.deleteMessages);
  clearMail = this.on(messages.clearMail);

  listMessages = this.on(listings.listMessages);
  listMessageIds = this.on(listings.listMessageIds);
  listRemoteIds = this.on(listings.listRemoteIds);
  listUnplaced = this.on(listings.listUnplaced);
  getThread = this.on(listings.getThread);

  getBody = this.on(bodies.getBody);
  setBody = this.on(bodies.setBody);
  backfillSnippets = this.on(snippets.backfillSnippets);
  refreshQuoteFreeSnippets = this.on(snippets.refreshQuoteFreeSnippets);

  getAttachment = this.on(attachments.getAttachment);
  listAttachments = this.on(attachments.listAttachments);
  upsertAttachments = this.on(attachments.upsertAttachments);
  setAttachmentLocalPath = this.on(attachments.setAttachmentLocalPath);
  dropDuplicateAttachments = this.on(attachments.dropDuplicateAttachments);

  search = this.on(search.search);
  searchIds = this.on(search.searchIds);
  searchAny = this.on(search.searchAny);
  searchStructured = this.on(search.searchStructured);

  suggestContacts = this.on(people.suggestContacts);
  bumpContact = this.on(people.bumpContact);

  saveDraft = this.on(drafts.saveDraft);
  setRemoteDraftId = this.on(drafts.setRemoteDraftId);
  getDraft = this.on(drafts.getDraft);
  getDraftText = this.on(drafts.getDraftText);
  keepDraftPictures = this.on(draftPictures.keepDraftPictures);
  readDraftPictures = this.on(draftPictures.readDraftPictures);
  listDrafts = this.on(drafts.listDrafts);
  getDraftPlace = this.on(drafts.getDraftPlace);
  listDraftPlaces = this.on(drafts.listDraftPlaces);
  deleteDraft = this.on(drafts.deleteDraft);
  dueScheduledDrafts = this.on(drafts.dueScheduledDrafts);

  enqueue = this.on(outbox.enqueue);
  keepMessage = this.on(queuedMessages.keepMessage);
  readMessage = this.on(queuedMessages.readMessage);
  messageSize = this.on(queuedMessages.messageSize);
  dropMessage = this.on(queuedMessages.dropMessage);
  listOutbox = this.on(outbox.listOutbox);
  getOutbox = this.on(outbox.getOutbox);
  removeOutbox = this.on(outbox.removeOutbox);
  updateOutboxPayload = this.on(outbox.updateOutboxPayload);
  failOutbox = this.on(outbox.failOutbox);
  cancelDraftPushes = this.on(outbox.cancelDraftPushes);
  countOutbox = this.on(outbox.countOutbox);
  hasUnsentMail = this.on(outbox.hasUnsentMail);

  createTracked = this.on(tracking.createTracked);
  getTracked = this.on(tracking.getTracked);
  getTrackedByMessageId = this.on(tracking.getTrackedByMessageId);
  getTrackedByToken = this.on(tracking.getTrackedByToken);
  listTracked = this.on(tracking.listTracked);
  deleteTrackedByMessageId = this.on(tracking.deleteTrackedByMessageId);
  deleteTrackedRecipients = this.on(tracking.deleteTrackedRecipients);
  listAllTokens = this.on(tracking.listAllTokens);
  listTokenBatch = this.on(tracking.listTokenBatch);
  hasEvent = this.on(tracking.hasEvent);
  addTrackingEvent = this.on(tracking.addTrackingEvent);

  getInviteResponse = this.on(invites.getInviteResponse);
  setInviteResponse = this.on(invites.setInviteResponse);

  snoozeMessages = this.on(snoozes.snoozeMessages);
  unsnooze = this.on(snoozes.unsnooze);
  wakeSnoozes = this.on(snoozes.wakeSnoozes);
  getSnooze = this.on(snoozes.getSnooze);
  dueSnoozes = this.on(snoozes.dueSnoozes);

  listRules = this.on(rules.listRules);
  getRule = this.on(rules.getRule);
  saveRule = this.on(rules.saveRule);
  deleteRule = this.on(rules.deleteRule);
  reorderRules = this.on(rules.reorderRules);
  nextRulePosition = this.on(rules.nextRulePosition);

  listTemplates = this.on(templates.listTemplates);
  getTemplate = this.on(templates.getTemplate);
  saveTemplate = this.on(templates.saveTemplate);
  deleteTemplate = this.on(templates.deleteTemplate);
  reorderTemplates = this.on(templates.reorderTemplates);
  nextTemplatePosition = this.on(templates.nextTemplatePosition);

  upsertCertificate = this.on(keys.upsertCertificate);
  getCertificate = this.on(keys.getCertificate);
  listCertificates = this.on(keys.listCertificates);
  certificatesFor = this.on(keys.certificatesFor);
  deleteCertificate = this.on(keys.deleteCertificate);
  upsertPgpKey = this.on(keys.upsertPgpKey);
  getPgpKey = this.on(keys.getPgpKey);
  listPgpKeys = this.on(keys.listPgpKeys);
  pgpKeysFor = this.on(keys.pgpKeysFor);
  setPgpTrust = this.on(keys.setPgpTrust);
  deletePgpKey = this.on(keys.deletePgpKey);

  recordAiUsage = this.on(ai.recordAiUsage);
  getAiSummary = this.on(ai.getAiSummary);
  setAiSummary = this.on(ai.setAiSummary);
  setAiLabels = this.on(ai.setAiLabels);
  getAiLabel = this.on(ai.getAiLabel);
  clearAiLabel = this.on(ai.clearAiLabel);
  unlabelledInbox = this.on(ai.unlabelledInbox);
  countUnlabelledInbox = this.on(ai.countUnlabelledInbox);
  setFollowUpState = this.on(ai.setFollowUpState);
  clearFollowUpState = this.on(ai.clearFollowUpState);
  hiddenFollowUps = this.on(ai.hiddenFollowUps);
  sentBodies = this.on(ai.sentBodies);

  setEmbedding = this.on(embeddings.setEmbedding);
  listEmbeddings = this.on(embeddings.listEmbeddings);
  unembeddedMessages = this.on(embeddings.unembeddedMessages);
  countIndexable = this.on(embeddings.countIndexable);
  countEmbeddings = this.on(embeddings.countEmbeddings);
  embeddingBytes = this.on(embeddings.embeddingBytes);
  clearEmbeddings = this.on(embeddings.clearEmbeddings);

  listPlugins = this.on(plugins.listPlugins);
  getPlugin = this.on(plugins.getPlugin);
  upsertPlugin = this.on(plugins.upsertPlugin);
  patchPlugin = this.on(plugins.patchPlugin);
  deletePlugin = this.on(plugins.deletePlugin);
  pluginStorageGet = this.on(plugins.pluginStorageGet);
  pluginStorageSet = this.on(plugins.pluginStorageSet);
  pluginStorageDelete = this.on(plugins.pluginStorageDelete);
  pluginStorageKeys = this.on(plugins.pluginStorageKeys);
  pluginStorageBytes = this.on(plugins.pluginStorageBytes);

  rewriteStoredPaths = this.on(storedPaths.rewriteStoredPaths);

  getSettings = this.on(settings.getSettings);
  setSettings = this.on(settings.setSettings);
  getKv = this.on(settings.getKv);
  setKv = this.on(settings.setKv);

  constructor(path: string, options: StoreOptions = {}) {
    super(path, options);
    try {
      queuedMessages.takeMessagesOut(this);
      queuedMessages.dropUnusedMessages(this);
      draftPictures.dropAllUnnamedPictures(this);
      this.dropDuplicateAttachments();
      this.backfillSnippets();
      this.book.evaluatePending();
    } catch (error) {
      this.close();
      throw error;
    }
  }

  private on<A extends unknown[], R>(operation: (store: Store, ...args: A) => R): (...args: A) => R {
    return (...args) => operation(this, ...args);
  }
}
