import { useEffect, useMemo, useState } from "react";
import { formatSize } from "../../../common/messageSize";
import type { Draft, DraftAttachment } from "../../../common/records/drafts";
import type { SizeLimit } from "../../../common/records/sync";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { showResponse } from "../../ui/showResponse";
import { useBusy } from "../../ui/useBusy";
import type { ChangingLetter, OpenDraft } from "../OpenDraft";
import { shrinkPictures } from "./shrinkPictures";
import { knownSize, largestAttachment, sizeState } from "./sizeState";

/** The sending account's size limit; the core refines it in the background. */
function useSizeLimit(accountId: string): SizeLimit | null {
  const [known, setKnown] = useState<{ accountId: string; limit: SizeLimit } | null>(null);
  useEffect(() => {
    const take = (limit: SizeLimit | null) => setKnown(limit && { accountId, limit });
    const request = mail.compose.sizeLimit(accountId).catch(() => null);
    const ignoreResponse = showResponse(request, take);
    const stop = mail.on("compose:limit", (news) => {
      if (news.accountId !== accountId) return;
      // A response that comes after this is out of date.
      ignoreResponse();
      take(news.limit);
    });
    return () => {
      ignoreResponse();
      stop();
    };
  }, [accountId]);
  return known?.accountId === accountId ? known.limit : null;
}

/** Measures the attachments whose size isn't known yet. */
function useFileSizes(draft: OpenDraft, attachments: readonly DraftAttachment[]): void {
  useEffect(() => {
    const paths = attachments.flatMap((file) => (knownSize(file) === null && file.path) || []);
    if (paths.length === 0) return;
    mail.compose.fileSizes(paths).then(
      (sizes) => {
        const measured = draft.current.attachments.map((file) => {
          const at = knownSize(file) === null ? paths.indexOf(file.path ?? "") : -1;
          return at < 0 ? file : { ...file, size: sizes[at] ?? 0 };
        });
        draft.patchWithoutSaving({ attachments: measured });
      },
      () => {},
    );
  }, [draft, attachments]);
}

/** A letter's size, its account's limit, and the ways to make the letter smaller. */
export function useMessageSize(draft: OpenDraft, { accountId, html, text, attachments }: Draft) {
  const t = useT();
  const limit = useSizeLimit(accountId);
  const [shrinking, runShrink] = useBusy();
  const state = useMemo(
    () => sizeState({ html, text, attachments }, limit),
    [html, text, attachments, limit],
  );
  useFileSizes(draft, attachments);

  const total = () => formatSize(sizeState(draft.current, limit).estimate.total);
  const toast = (message: string) => useStore.getState().showToast(message);

  function removeLargest(): void {
    const { current } = draft;
    const position = largestAttachment(sizeState(current, limit).estimate);
    const removed = current.attachments[position];
    if (!removed) return;
    draft.patch({ attachments: current.attachments.toSpliced(position, 1) });
    const size = formatSize(knownSize(removed) ?? 0);
    toast(t("size.removed", { name: removed.filename, size, total: total() }));
  }

  async function shrink(): Promise<void> {
    if (shrinking) return;
    const change = async (letter: ChangingLetter) => {
      const { smaller, saved, failed } = await shrinkPictures(letter.current.attachments);
      // Attachments may have been added or removed meanwhile.
      const entry = draft.findInStore();
      if (!entry) return;
      if (smaller.size > 0) {
        letter.patch({ attachments: entry.attachments.map((file) => smaller.get(file.path ?? "") ?? file) });
        toast(t("size.shrunk", { saved: formatSize(saved), total: total() }));
      } else toast(t(failed > 0 ? "size.shrinkFailed" : "size.shrinkNothing"));
    };
    await runShrink(() => draft.changeSlowly(change));
  }

  return { limit, state, shrinking, shrink, removeLargest };
}
export type MessageSize = ReturnType<typeof useMessageSize>;
