import { type DraftPictures, listBlobUrls } from "../../common/draftPictures";
import type { Draft } from "../../common/records/drafts";
import type { MailDb } from "../../core/mailDb";

/**
 * The embedded pictures of drafts that are open in the window. Each is sent here once and stored; later saves of the
 * draft refer to it by its address in the page.
 */
export class HeldPictures {
  private readonly byDraft = new Map<string, Map<string, string>>();
  private readonly storing = new Map<string, Promise<unknown>>();

  constructor(private readonly store: Pick<MailDb, "saveDraftPictures">) {}

  async hold(draftId: string, pictures: Record<string, string>): Promise<void> {
    const added = new Map(Object.entries(pictures));
    const held = this.byDraft.get(draftId) ?? new Map<string, string>();
    this.byDraft.set(draftId, held);
    const storing = this.store.saveDraftPictures(draftId, added);
    this.storing.set(draftId, Promise.allSettled([this.storing.get(draftId), storing]));
    await storing;
    for (const [address, dataUrl] of added) held.set(address, dataUrl);
  }

  release(draftId: string): void {
    this.byDraft.delete(draftId);
    this.storing.delete(draftId);
  }

  /** The pictures that the draft refers to, once they are stored. Calls finish in the order they were made. */
  async of({ id, html }: Draft): Promise<DraftPictures> {
    const held = this.byDraft.get(id);
    await this.storing.get(id);
    const named = listBlobUrls(html).map((address) => {
      const dataUrl = held?.get(address);
      if (!dataUrl) throw new Error("A picture of this message is missing. Remove it and add it again.");
      return [address, dataUrl] as const;
    });
    return new Map(named);
  }
}
