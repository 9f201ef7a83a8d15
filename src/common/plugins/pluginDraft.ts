import type { Draft } from "../records/drafts";
import type { PluginDraft } from "./messages";

/** How much of a draft plug-ins get to see. */
export function pluginDraft(draft: Draft): PluginDraft {
  const { id, accountId, identityEmail, to, cc, bcc, subject, html, text, inReplyTo, attachments } = draft;
  return {
    id,
    accountId,
    from: identityEmail,
    to,
    cc,
    bcc,
    subject,
    html,
    text,
    attachments: attachments.map(({ filename, mimeType }) => ({ filename, mimeType })),
    inReplyTo,
  };
}
