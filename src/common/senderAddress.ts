/** An address in plain lower-case form, or the empty text when it is none. */
export function cleanAddress(text: string | null | undefined): string {
  const address = (text ?? "")
    .trim()
    .replace(/^</, "")
    .replace(/>$/, "")
    .trim()
    .toLowerCase()
    .replace(/\.$/, "");
  const at = address.lastIndexOf("@");
  return at > 0 && at < address.length - 1 && !/\s/.test(address) ? address : "";
}

/** The address that stands for a person: without its plus tag. */
export function normalizeSender(text: string | null | undefined): string {
  const address = cleanAddress(text);
  const at = address.lastIndexOf("@");
  const plus = address.indexOf("+", 1);
  return plus > 0 && plus < at ? address.slice(0, plus) + address.slice(at) : address;
}
