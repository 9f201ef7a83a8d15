import { type DraftPictures, namedPictures, withPictures } from "../../common/heldPictures";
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

  /** The pictures that the draft names. */
  of({ id, html }: Draft): DraftPictures {
    const held = this.byDraft.get(id);
    const named = namedPictures(html).map((address) => {
      const dataUrl = held?.get(address);
      if (!dataUrl) throw new Error("A picture of this message is missing. Remove it and add it again.");
      return [address, dataUrl] as const;
    });
    return new Map(named);
  }

  /** The draft with its pictures inside, as it is sent. */
  fill(draft: Draft): Draft {
    return withPictures(draft, this.of(draft));
  }
}
