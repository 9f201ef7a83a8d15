import { createDocument, type Editor } from "@tiptap/core";
import { useEffect, useEffectEvent } from "react";
import { identityOf, sendingIdentity } from "../../common/identities";
import type { Account, Identity } from "../../common/records/accounts";
import type { Draft } from "../../common/records/drafts";
import { signatureFor, wrapSignatureHtml } from "../../common/signatures";
import { useT } from "../i18n/useT";
import { sendingAccountId } from "../store/composing";
import { explainError } from "../store/explainError";
import { useStore } from "../store/store";
import { normaliseHtml } from "./editor/documentHtml";
import { contentOf } from "./editor/useComposeEditor";
import type { OpenDraft } from "./OpenDraft";
import { swapSignature } from "./signature/signatureHtml";

function identityIn(accountId: string, address: string): Identity | undefined {
  const account = useStore.getState().accounts.find(({ id }) => id === accountId);
  return account && identityOf(account, address);
}

/**
 * Exchanges what is different without a word to the draft. Undo leaves it alone, or it would put the former signature
 * under a letter from the new address.
 */
function writeAnew(editor: Editor, html: string): void {
  const { doc, schema, tr } = editor.state;
  const next = createDocument(html, schema);
  const start = doc.content.findDiffStart(next.content);
  const end = doc.content.findDiffEnd(next.content);
  if (start === null || !end) return;
  // Where text repeats itself, the two searches can pass each other.
  const passed = Math.max(0, start - Math.min(end.a, end.b));
  tr.replace(start, end.a + passed, next.slice(start, end.b + passed));
  editor.view.dispatch(tr.setMeta("addToHistory", false).setMeta("preventUpdate", true));
}

/** Writes from another address, under its own signature. */
export function changeSender(
  draft: OpenDraft,
  editor: Editor,
  accountId: string,
  address: string,
): Promise<void> {
  return draft.enqueue(() => exchange(draft, editor, accountId, address));
}

const writesFrom = ({ id, email, identities }: Account, { accountId, identityEmail }: Draft) =>
  id === accountId && (email === identityEmail || identityOf({ identities }, identityEmail) !== undefined);

/** A letter whose account or address was removed since it was begun goes on from another one. */
export function useOtherSender(draft: OpenDraft, editor: Editor, tell: (text: string) => void): void {
  const t = useT();
  const isSenderGone = useStore(
    ({ accounts }) => accounts.length > 0 && !accounts.some((account) => writesFrom(account, draft.current)),
  );
  const goOn = useEffectEvent(async () => {
    const { accounts } = useStore.getState();
    const known = (id?: string) => accounts.find((account) => account.id === id);
    const next = known(draft.current.accountId) ?? known(sendingAccountId(useStore.getState()));
    if (!next) return;
    const from = draft.current.identityEmail;
    try {
      await changeSender(draft, editor, next.id, sendingIdentity(next)?.email ?? next.email);
      // What was stored of it went with the account.
      await draft.saveChanges();
      tell(t("compose.senderGone", { from, to: draft.current.identityEmail }));
    } catch (error) {
      tell(explainError(error));
    }
  });
  useEffect(() => {
    if (isSenderGone) void goOn();
  }, [isSenderGone]);
}

async function exchange(draft: OpenDraft, editor: Editor, accountId: string, address: string): Promise<void> {
  const before = draft.current;
  if (accountId === before.accountId && address === before.identityEmail) return;
  const former = identityIn(before.accountId, before.identityEmail);
  const previous = wrapSignatureHtml(former?.signatureHtml ?? "");
  // The signature of an account that is gone can't be told from the text: it would get a second one.
  const signature = former ? signatureFor(identityIn(accountId, address), before.inReplyTo !== null) : "";
  const next = wrapSignatureHtml(signature);

  const oldHtml = contentOf(editor).html;
  const swapped = swapSignature(oldHtml, previous, next, normaliseHtml);
  if (swapped !== oldHtml) writeAnew(editor, swapped);
  const newHtml = contentOf(editor).html;
  try {
    const changed = await mail.compose.changeFrom({ ...before, ...contentOf(editor) }, accountId, address);
    const { identityEmail, tracking, secure, remoteDraftId } = changed;
    draft.patch({
      accountId: changed.accountId,
      identityEmail,
      tracking,
      secure,
      remoteDraftId,
      ...contentOf(editor),
    });
  } catch (error) {
    // The mail still leaves from the old address, so it must not carry the new one's name.
    const now = contentOf(editor).html;
    const restored = now === newHtml ? oldHtml : swapSignature(now, next, previous, normaliseHtml);
    if (restored !== now) writeAnew(editor, restored);
    draft.patch(contentOf(editor));
    throw error;
  }
}
