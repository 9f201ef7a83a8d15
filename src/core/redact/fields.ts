/** Field names whose values never leave the computer, whatever they contain. */
const SECRET_KEYS = `password passwd pwd pass passphrase pin secret client_secret clientSecret token access_token accessToken
  refresh_token refreshToken id_token idToken api_key apiKey apikey api-key auth authorization bearer code_verifier
  codeVerifier session sessionId session_id sid csrf xsrf otp cookie key privateKey private_key signature sig credentials
  creds secretRef`;

const PERSONAL_KEYS = `subject body text html snippet preview content filename fileName file_name attachment attachments name
  displayName display_name fullName from to cc bcc replyTo reply_to sender recipient recipients rejected user username login
  email address host hostname server imapHost smtpHost signature signatureHtml signatureBody note notes title description
  query q`;

const FOLDER_KEYS = "folder folderName mailbox path box destination dest";

const STANDARD_FOLDER_NAMES = new Set(
  [
    "INBOX, Sent, Sent Items, Sent Mail, Sent Messages, Drafts, Draft, Trash, Deleted Items, Deleted Messages, Bin",
    "Junk, Junk Email, Junk E-mail, Spam, Bulk Mail, Archive, Archives, All Mail, Starred, Important, Outbox, [Gmail]",
    "[Gmail]/Sent Mail, [Gmail]/Drafts, [Gmail]/Trash, [Gmail]/Spam, [Gmail]/All Mail, [Gmail]/Starred",
    "[Gmail]/Important, [Gmail]/Bin, INBOX.Sent, INBOX.Drafts, INBOX.Trash, INBOX.Junk, INBOX.Spam, INBOX.Archive",
    "INBOX/Sent, INBOX/Drafts, INBOX/Trash, INBOX/Junk, INBOX/Spam",
  ]
    .join(", ")
    .toLowerCase()
    .split(", "),
);

export const isStandardFolderName = (name: string) => STANDARD_FOLDER_NAMES.has(name.trim().toLowerCase());

const VALUE = [
  String.raw`"(?:[^"\\\r\n]|\\.)*"`,
  String.raw`'(?:[^'\\\r\n]|\\.)*'`,
  String.raw`\[[^\]\r\n]*\]`,
  String.raw`\{[^{}\r\n]*\}`,
  String.raw`[^\s,;&}\]]+`,
].join("|");

/** `key: value`, `"key":"value"`, `key=value`: the key and its separator stay, `change` rewrites the value. */
function fieldRule(keys: string, change: (value: string) => string): (text: string) => string {
  const names = keys.split(/\s+/).join("|");
  const pattern = new RegExp(
    String.raw`((?:(["'])\b(?:${names})\2|\b(?:${names}))\s*[:=]\s*)(${VALUE})`,
    "gi",
  );
  return (text) => text.replace(pattern, (_, head: string, _quote, value: string) => head + change(value));
}

const unquoted = (value: string) => value.replace(/^["']/, "").replace(/["']$/, "");
const PLACEHOLDER = /^["']?<[a-z0-9: ]+>["']?$/;

export const hideSecretFields = fieldRule(SECRET_KEYS, () => "<removed>");

export const hidePersonalFields = fieldRule(PERSONAL_KEYS, (value) =>
  value === "" || PLACEHOLDER.test(value) ? value : "<removed>",
);

export const hideFolderFields = fieldRule(FOLDER_KEYS, (value) => {
  const name = unquoted(value);
  return isStandardFolderName(name) || name === "<removed>" || name === "<folder>" ? value : "<folder>";
});
