export const contacts = {
  "contacts.local":
    "Your contacts stay on this PC. Nuvelo Mail reads them from your accounts and keeps them in its encrypted local database; they are never sent to Kestro Vandu.",
  "contacts.suggestions":
    "While you type in To, Cc or Bcc, Nuvelo Mail suggests your contacts and the people you have emailed or replied to. Newsletters and no-reply senders are never suggested.",
  "contacts.serverUrl": "Address book server (CardDAV)",
  "contacts.export": "Export as vCard…",
  "contacts.counts": "{imported} imported · {synced} synced · {mail} from your mail",
  "contacts.sync.title": "Sync contacts",
  "contacts.sync.hint": "Every 6 hours, and when you press Sync now.",
  "contacts.sync.toggle": "Sync contacts from {email}",
  "contacts.sync.now": "Sync now",
  "contacts.sync.syncing": "Syncing…",
  "contacts.sync.count": "{n} contacts",
  "contacts.sync.last": "Last sync {when}",
  "contacts.sync.never": "Not synced yet",
  "contacts.source.google": "Google Contacts",
  "contacts.source.microsoft": "Microsoft 365 / Outlook contacts",
  "contacts.source.carddav": "CardDAV address book",
  "contacts.source.import": "Imported",
  "contacts.source.mail": "From your mail",
  "contacts.err.auth":
    "The address-book server did not accept the password of this account. If you use an app password, check that it allows contacts.",
  "contacts.err.scope": "Sign in to this account again and allow access to your contacts.",
  "contacts.err.not-found":
    "No address book was found for this account. If your provider offers CardDAV, enter its address below.",
  "contacts.err.unconfirmed":
    "There seems to be an address book at the address below. Press Save only if it belongs to your mail provider: it will get the password of this account.",
  "contacts.err.unsupported-google":
    'Google contacts need "Sign in with Google", which is coming soon. Suggestions from your mail still work.',
  "contacts.err.unsupported-microsoft":
    'Microsoft contacts need "Sign in with Microsoft", which is coming soon. Suggestions from your mail still work.',
  "contacts.err.oauth-unavailable":
    "Contacts from this account need the one-click sign-in, which is not in this version yet.",
  "contacts.err.network": "Could not reach the contacts server. Nuvelo Mail will try again later.",
  "contacts.err.server": "The contacts server returned an error. Nuvelo Mail will try again later.",
  "contacts.serverUrl.placeholder": "Found automatically",
  "contacts.serverUrl.hint":
    "Leave empty to find it automatically (iCloud, Fastmail, Yahoo and most providers that offer CardDAV).",
  "contacts.serverUrl.save": "Save",
  "contacts.serverUrl.invalid": "Enter an https:// address.",
  "contacts.import.title": "Import and export",
  "contacts.import.formats": "vCard (.vcf) or CSV from Google Contacts or Outlook.",
  "contacts.import.button": "Import contacts…",
  "contacts.import.done": "Imported {n} contacts.",
  "contacts.import.none": "No contacts with an email address or phone number were found in that file.",
  "contacts.import.badFormat": "That file is not a vCard or CSV contacts file.",
  "contacts.import.tooBig": "That file is too big to import (the limit is 25 MB).",
  "contacts.export.includeMail": "Include people you have emailed",
  "contacts.export.done": "Saved {n} contacts.",
  "contacts.remove.title": "Remove contacts",
  "contacts.remove.hint":
    "Removes them from this PC only; nothing is deleted from your accounts. Synced contacts stop syncing until you turn sync on again.",
  "contacts.remove.imported": "Remove imported contacts",
  "contacts.remove.synced": "Remove synced contacts",
  "contacts.remove.confirmImported": "Remove all imported contacts from this PC?",
  "contacts.remove.confirmSynced": "Remove all synced contacts from this PC and stop syncing them?",
  "contacts.remove.done": "Removed {n} contacts.",
} as const;
