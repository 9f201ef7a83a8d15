import { AiStore } from "./ai/aiStore";
import { EmbeddingStore } from "./ai/embeddingStore";
import * as accounts from "./mail/accounts";
import * as arrivals from "./mail/arrivals";
import * as attachments from "./mail/attachments";
import * as bodies from "./mail/bodies";
import * as draftPictures from "./mail/draftPictures";
import * as drafts from "./mail/drafts";
import * as folders from "./mail/folders";
import * as folderUids from "./mail/folderUids";
import * as invites from "./mail/invites";
import * as listings from "./mail/listings";
import { MailStore } from "./mail/mailStore";
import * as messages from "./mail/messages";
import * as outbox from "./mail/outbox";
import * as people from "./mail/people";
import * as queuedMessages from "./mail/queuedMessages";
import * as search from "./mail/search";
import * as snippets from "./mail/snippets";
import * as snoozes from "./mail/snoozes";
import * as storedPaths from "./mail/storedPaths";
import { listDuplicates } from "./mail/virtualFolders";
import { PluginStore } from "./plugins/pluginStore";
import { RULES } from "./rules/ruleTable";
import * as keys from "./secure/keyRows";
import type { StoreOptions } from "./store/connection";
import { OrderedRows } from "./store/orderedRows";
import * as settings from "./store/settings";
import { TEMPLATES } from "./templates/templateTable";
import { TrackingStore } from "./tracking/trackingStore";

/**
 * The store as the rest of the program sees it: mail itself, and one line for each feature that stores data.
 * All calls are synchronous and share one thread with the window, so each must be quick.
 */
export class MailDb extends MailStore {
  readonly rules = new OrderedRows(this, RULES);
  readonly templates = new OrderedRows(this, TEMPLATES);
  readonly tracking = new TrackingStore(this);
  readonly ai = new AiStore(this);
  readonly embeddings = new EmbeddingStore(this);
  readonly plugins = new PluginStore(this);

  listAccounts = this.on(accounts.listAccounts);
  getAccount = this.on(accounts.getAccount);
  upsertAccount = this.on(accounts.upsertAccount);
  beginAccountRemoval = this.on(accounts.beginAccountRemoval);
  listRemovedAccounts = this.on(accounts.listRemovedAccounts);
  deleteAccount = this.on(accounts.deleteAccount);
  setAccountSync = this.on(accounts.setAccountSync);

  listFolders = this.on(folders.listFolders);
  getFolder = this.on(folders.getFolder);
  findFolderByRole = this.on(folders.findFolderByRole);
  upsertFolders = this.on(folders.upsertFolders);
  setFolderRemoteId = this.on(folders.setFolderRemoteId);
  setFolderCursor = this.on(folders.setFolderCursor);
  recountFolder = this.on(folders.recountFolder);
  deleteFolder = this.on(folders.deleteFolder);

  addArrivals = this.on(arrivals.addArrivals);
  listArrivals = this.on(arrivals.listArrivals);
  deleteArrivals = this.on(arrivals.deleteArrivals);

  upsertMessages = this.on(messages.upsertMessages);
  setFlags = this.on(messages.setFlags);
  moveMessages = this.on(messages.moveMessages);
  getMessage = this.on(messages.getMessage);
  getMessages = this.on(messages.getMessages);
  groupByFolder = this.on(messages.groupByFolder);
  locationsOutside = this.on(messages.locationsOutside);
  foldersContaining = this.on(messages.foldersContaining);
  findByRemoteId = this.on(messages.findByRemoteId);
  findByMessageId = this.on(messages.findByMessageId);
  listByMessageId = this.on(messages.listByMessageId);
  listDuplicates = this.on(listDuplicates);
  oldestMessageDate = this.on(messages.oldestMessageDate);
  setRemoteId = this.on(messages.setRemoteId);
  setSnippet = this.on(messages.setSnippet);
  setThreadId = this.on(messages.setThreadId);
  deleteMessages = this.on(messages.deleteMessages);
  deleteAllMail = this.on(messages.deleteAllMail);

  listMessages = this.on(listings.listMessages);
  listMessageIds = this.on(listings.listMessageIds);
  listRemoteIds = this.on(folderUids.listRemoteIds);
  listWithoutUid = this.on(folderUids.listWithoutUid);
  getThread = this.on(listings.getThread);

  getBody = this.on(bodies.getBody);
  getSecurityOutcome = this.on(bodies.getSecurityOutcome);
  arrivedEncrypted = this.on(bodies.arrivedEncrypted);
  setBody = this.on(bodies.setBody);
  backfillSnippets = this.on(snippets.backfillSnippets);
  refreshQuoteFreeSnippets = this.on(snippets.refreshQuoteFreeSnippets);

  getAttachment = this.on(attachments.getAttachment);
  listAttachments = this.on(attachments.listAttachments);
  dropAttachments = this.on(attachments.dropAttachments);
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
  getDraftWithoutPictures = this.on(drafts.getDraftWithoutPictures);
  saveDraftPictures = this.on(draftPictures.saveDraftPictures);
  readDraftPictures = this.on(draftPictures.readDraftPictures);
  listDrafts = this.on(drafts.listDrafts);
  getDraftMetadata = this.on(drafts.getDraftMetadata);
  listDraftMetadata = this.on(drafts.listDraftMetadata);
  deleteDraftKeepingPictures = this.on(drafts.deleteDraftKeepingPictures);
  deleteDraft = this.on(drafts.deleteDraft);
  dueScheduledDrafts = this.on(drafts.dueScheduledDrafts);

  enqueue = this.on(outbox.enqueue);
  saveQueuedMessage = this.on(queuedMessages.saveQueuedMessage);
  readQueuedMessage = this.on(queuedMessages.readQueuedMessage);
  queuedMessageSize = this.on(queuedMessages.queuedMessageSize);
  deleteQueuedMessage = this.on(queuedMessages.deleteQueuedMessage);
  listOutbox = this.on(outbox.listOutbox);
  getOutbox = this.on(outbox.getOutbox);
  removeOutbox = this.on(outbox.removeOutbox);
  updateOutboxPayload = this.on(outbox.updateOutboxPayload);
  failOutbox = this.on(outbox.failOutbox);
  cancelDraftPushes = this.on(outbox.cancelDraftPushes);
  countOutbox = this.on(outbox.countOutbox);
  hasUnsentMail = this.on(outbox.hasUnsentMail);

  getInviteResponse = this.on(invites.getInviteResponse);
  setInviteResponse = this.on(invites.setInviteResponse);
  calendarsFrom = this.on(invites.calendarsFrom);

  snoozeMessages = this.on(snoozes.snoozeMessages);
  unsnooze = this.on(snoozes.unsnooze);
  wakeSnoozes = this.on(snoozes.wakeSnoozes);
  getSnooze = this.on(snoozes.getSnooze);
  dueSnoozes = this.on(snoozes.dueSnoozes);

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

  rewriteStoredPaths = this.on(storedPaths.rewriteStoredPaths);

  getSettings = this.on(settings.getSettings);
  setSettings = this.on(settings.setSettings);
  getKv = this.on(settings.getKv);
  setKv = this.on(settings.setKv);
  deleteKv = this.on(settings.deleteKv);

  constructor(path: string, options: StoreOptions = {}) {
    super(path, options);
    try {
      queuedMessages.migrateInlineMessages(this);
      queuedMessages.deleteOrphanedMessages(this);
      draftPictures.deleteAllUnusedPictures(this);
      this.dropDuplicateAttachments();
      this.backfillSnippets();
      this.book.evaluatePending();
    } catch (error) {
      this.close();
      throw error;
    }
  }

  private on<A extends unknown[], R>(operation: (store: MailStore, ...args: A) => R): (...args: A) => R {
    return (...args) => operation(this, ...args);
  }
}
