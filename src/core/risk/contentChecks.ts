import { isIp, isPrivateIp, registrableDomain } from "../domains";
import type { Findings, RiskInput, Sender } from "./assessRisk";
import { isDangerousFile, isWebPageFile } from "./attachments";
import { SHORTENERS } from "./hostLists";
import { extractLinks, hostInText, isRedirector, linkHost } from "./links";
import { soundsUrgent } from "./urgent";

const CHECKED_CHARS_MAX = 4000;

const SPAM_HEADER_YES = /^\s*(?:yes|true)\b/i;

export function checkSpamMarks({ folderRole, headers }: RiskInput, findings: Findings): void {
  if (folderRole === "spam") {
    findings.add("spam", "danger", "folder");
  } else if (["x-spam-flag", "x-spam-status"].some((name) => SPAM_HEADER_YES.test(headers?.[name] ?? ""))) {
    findings.add("spam", "danger", "header");
  }
}

export function checkLinks(input: RiskInput, sender: Sender, findings: Findings): void {
  let shortener: string | undefined;
  for (const link of extractLinks(input.html, input.text)) {
    const host = linkHost(link.href);
    if (!host) continue;
    if (isIp(host)) {
      // Routers and printers have no other name.
      if (!isPrivateIp(host)) findings.add("link-ip", "danger", host);
      continue;
    }
    const domain = registrableDomain(host);
    if (SHORTENERS.has(host) || SHORTENERS.has(domain)) shortener ??= domain;
    // Null unless the link's text is nothing but an address.
    const shownHost = hostInText(link.text);
    if (!shownHost || isRedirector(host)) continue;
    const shownDomain = registrableDomain(shownHost);
    if (shownDomain !== domain && shownDomain !== sender.domain && domain !== sender.domain) {
      findings.add("link-mismatch", "danger", `${shownDomain} → ${domain}`);
    }
  }
  if (shortener && sender.isStranger) findings.add("shortener", "caution", shortener);
}

export function checkAttachments(input: RiskInput, sender: Sender, findings: Findings): void {
  for (const { filename, mimeType } of input.attachments) {
    if (isDangerousFile(filename, mimeType)) findings.add("attachment", "danger", filename);
    else if (sender.isStranger && isWebPageFile(filename))
      findings.add("attachment-page", "caution", filename);
  }
}

/** Only for mail from unknown senders: "urgent-new" means urgent wording from someone new. */
export function checkUrgency(input: RiskInput, findings: Findings): void {
  if (soundsUrgent(`${input.subject}\n${input.text.slice(0, CHECKED_CHARS_MAX)}`)) {
    findings.add("urgent-new", "caution");
  }
}
