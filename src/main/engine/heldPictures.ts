import type { Draft } from "../../common/records/drafts";

const ADDRESS = /blob:[^"'\s)<>]+/g;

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
    if (!held) return draft;
    return { ...draft, html: draft.html.replace(ADDRESS, (address) => held.get(address) ?? address) };
  }
}
