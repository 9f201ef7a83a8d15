/*
 * Carries out what plug-ins ask of the letter editor: opening a new letter, and listing and
 * reading a draft's attachments. To open one, an account is chosen, a draft made and the limits
 * checked; then the plug-in's content is cleaned or escaped, put above the draft's own, and handed
 * to the store, which is watched until the letter closes. Reading takes an index from the listing
 * and gets base64 from the draft itself or, through the core, from a file. Refusals are thrown as
 * OpFailure.
 */
import { escapeHtml } from "../../../common/escapeHtml";
import { type RendererOp, RPC_ERRORS } from "../../../common/plugins/messages";
import type { Draft, DraftAttachment } from "../../../common/records/drafts";
import { toStoredDraft } from "../../compose/toOutgoing";
import { setLetterSource } from "../../recovery/letterSuspects";
import { withSuspect } from "../../recovery/suspects";
import { sendingAccountId } from "../../store/composing";
import { useStore } from "../../store/store";
import { cleanHtml } from "../cleanHtml";
import { OpFailure } from "../pluginBridge";
import { canOpenLetter, hasRecentClick, noteLetterClosed } from "./uiLimits";

type Operation<Kind extends RendererOp["kind"]> = Extract<RendererOp, { kind: Kind }>;

/** With more open letters than this, the rest of the window would be out of reach. */
const OPEN_MAX = 10;

/** Opens a new letter, which the user reads and sends. */
export async function openComposer(pluginId: string, operation: Operation<"compose.open">): Promise<unknown> {
  const { accounts, openCompose } = useStore.getState();
  const wanted = accounts.find(({ id }) => id === operation.accountId)?.id;
  const accountId = wanted ?? sendingAccountId(useStore.getState());
  if (!accountId) throw new OpFailure(RPC_ERRORS.NO_CONTEXT, "No mail account");
  const draft = await mail.compose.newDraft(accountId);
  // Read the state afresh: letters may have opened or closed while the draft was being made.
  if (useStore.getState().composers.length >= OPEN_MAX) {
    throw new OpFailure(RPC_ERRORS.NOT_AVAILABLE, "Too many letters are open");
  }
  if (!canOpenLetter(pluginId)) {
    throw new OpFailure(RPC_ERRORS.NOT_AVAILABLE, "The user has just closed a letter of this plugin");
  }
  const source = { kind: "plugin", id: pluginId } as const;
  const body = withSuspect(source, () => bodyOf(operation));
  setLetterSource(draft.id, source);
  const addresses = (emails: string[]) => emails.map((email) => ({ name: "", email }));
  const letter = {
    ...draft,
    to: addresses(operation.to),
    cc: addresses(operation.cc),
    subject: operation.subject,
    html: body ? `<div>${body}</div>${draft.html}` : draft.html,
  };
  openCompose(letter, { isUnasked: !hasRecentClick(pluginId) });
  const stop = useStore.subscribe(({ composers }) => {
    // Runs on every change of the store, so it unsubscribes before noting the closing, which then
    // counts once.
    if (composers.some(({ id }) => id === draft.id)) return;
    stop();
    noteLetterClosed(pluginId);
  });
  // Unsubscribing by mail opens a letter, too, but has a result of its own.
  return operation.result ?? { draftId: draft.id };
}

/**
 * Empty HTML falls through to the text. Lines are escaped before the breaks are put between them,
 * or the breaks would be escaped too.
 */
function bodyOf({ html, text, allowedDomains = [] }: Operation<"compose.open">): string {
  if (html) return cleanHtml(html, allowedDomains);
  return (text ?? "").split(/\r?\n/).map(escapeHtml).join("<br>");
}

export function listAttachments({ attachments }: Draft) {
  return attachments.map((file, index) => ({ ...describe(file, index), isInline: file.isInline === true }));
}

function describe(file: DraftAttachment, index: number) {
  const { filename, mimeType, base64 } = file;
  // Four base64 characters hold three bytes, so 8 give 6. Padding isn't subtracted, which makes
  // this an upper bound.
  const size = file.size ?? Math.floor(((base64?.length ?? 0) * 3) / 4);
  return { index, filename, mimeType, size };
}

/** The file, or the part of it that `range` names. */
export async function readAttachment(
  draft: Draft,
  { index, range }: Pick<Operation<"compose.readAttachment">, "index" | "range">,
) {
  const file = draft.attachments[index];
  if (!file) throw new OpFailure(RPC_ERRORS.INVALID_PARAMS, "no attachment at that index");
  const base64 =
    file.base64 === undefined ? await readFile(draft, file.path, range) : sliceBase64(file.base64, range);
  // An empty result is passed on for a range, since one past the end of the file has no bytes.
  if (base64 === null || (!range && !base64)) {
    const why = range ? "missing" : "larger than 25 MB or missing";
    throw new OpFailure(RPC_ERRORS.NOT_AVAILABLE, `attachment could not be read (${why})`);
  }
  // The size is still that of the whole file, even when a range was read.
  return { ...describe(file, index), base64, ...(range && { offset: range.offset }) };
}

interface Range {
  offset: number;
  length: number;
}

/**
 * Tries a second time after saving the draft; if the saving or that second read fails, the result
 * is null.
 */
async function readFile(draft: Draft, path: string | undefined, range?: Range): Promise<string | null> {
  if (!path) return null;
  const read = () => mail.plugins.readComposeFile(path, range);
  try {
    return await read();
  } catch {
    // The core reads files only for drafts that it has stored, and this one may have just been attached.
    return mail.compose
      .saveDraft(toStoredDraft(draft))
      .then(read)
      .catch(() => null);
  }
}

/** Decodes no more than it must: attachments can be large. */
export function sliceBase64(base64: string, range?: Range): string {
  if (!range) return base64;
  const { offset, length } = range;
  // Each four characters decode to three bytes on their own, so the cut must fall between such
  // groups. Offset 4 and length 5 decode characters 4 to 11, which are bytes 3 to 8, and then drop
  // the first byte.
  const from = Math.floor(offset / 3);
  const bytes = atob(base64.slice(from * 4, Math.ceil((offset + length) / 3) * 4));
  return btoa(bytes.slice(offset - from * 3, offset - from * 3 + length));
}
