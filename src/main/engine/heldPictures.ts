import { embedPictures } from "../../common/heldPictures";
import type { Draft } from "../../common/records/drafts";

/**
 * The embedded pictures of drafts that are open in the window. They cross to here once; the drafts that follow name
 * them by their address in the page.
 */
export class HeldPictures {
  private readonly byDraft = new Map<string, Map<string, string>>();

  hold(draftId: string, pictures: Record<string, string>): void {
    const held = this.byDraft.get(draftId) ?? new Map<string, string>();
    for (const [address, dataUrl] of Object.entries(pictures)) held.set(address, dataUrl);
    this.byDraft.set(draftId, held);
  }

  release(draftId: string): void {
    this.byDraft.delete(draftId);
  }

  /** The draft with its pictures inside, as it is stored and sent. */
  fill(draft: Draft): Draft {
    const held = this.byDraft.get(draft.id);
    const html = embedPictures(draft.html, (address) => {
      const dataUrl = held?.get(address);
      if (!dataUrl) throw new Error("A picture of this message is missing. Remove it and add it again.");
      return dataUrl;
    });
    return { ...draft, html };
  }
}
