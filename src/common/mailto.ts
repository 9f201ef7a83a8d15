/** What a `mailto:` link writes into a letter (RFC 6068). */
export interface MailtoLink {
  /** Recipients as written, perhaps with names. */
  to: string[];
  cc: string[];
  subject: string;
  text: string;
}

/** More would only make the letter slow to open. */
const RECIPIENTS_MAX = 500;
const TEXT_MAX = 10_000;

/**
 * Reads a `mailto:` link; null for any other. Links come from strangers, so all other fields are ignored: "attach" would
 * add files, and a "bcc" would send the letter to somebody whom its writer may overlook.
 */
export function parseMailto(url: string): MailtoLink | null {
  const [, address, query = ""] = /^\s*mailto:([^?]*)(?:\?(.*))?$/is.exec(url) ?? [];
  if (address === undefined) return null;
  const fields = query.split("&").map((field) => {
    const [name = "", ...value] = field.split("=");
    return { name: decode(name).toLowerCase(), value: value.join("=") };
  });
  const valuesOf = (wanted: string) => fields.flatMap(({ name, value }) => (name === wanted ? value : []));
  const [subject = ""] = valuesOf("subject");
  const [text = ""] = valuesOf("body");
  return {
    to: recipientsIn([address, ...valuesOf("to")]),
    cc: recipientsIn(valuesOf("cc")),
    subject: onOneLine(decode(subject)).slice(0, TEXT_MAX),
    text: decode(text).slice(0, TEXT_MAX),
  };
}

/** The link with nothing but the fields above, for another mail program. */
export function formatMailto({ to, cc, subject, text }: MailtoLink): string {
  const list = (recipients: readonly string[]) => recipients.map(encodeURIComponent).join(",");
  const fields = [
    ["cc", list(cc)],
    ["subject", encodeURIComponent(subject)],
    ["body", encodeURIComponent(text)],
  ].filter(([, value]) => value);
  const query = fields.map((field) => field.join("=")).join("&");
  return `mailto:${list(to)}${query && `?${query}`}`;
}

/** A comma inside a name or an address is encoded, so the list is split first. */
const recipientsIn = (lists: readonly string[]): string[] =>
  lists
    .flatMap((list) => list.split(","))
    .map((recipient) => onOneLine(decode(recipient)))
    .filter((recipient) => recipient)
    .slice(0, RECIPIENTS_MAX);

/** A line break in a header could start another field. */
const onOneLine = (text: string) => text.replace(/[\x00-\x1f\x7f]+/g, " ").trim();

/** Decodes what is valid, and keeps the rest as it is: many links contain a plain "%". */
const decode = (text: string) =>
  text.replace(/(?:%[\da-f]{2})+/gi, (encoded) => {
    try {
      return decodeURIComponent(encoded);
    } catch {
      return encoded;
    }
  });
