import type { OutboxPayload } from "../../../common/records/outbox";
import { isMailChange } from "./mailChanges";

/** Messages and drafts with a change that has to wait. Later changes to them must not overtake it. */
export class DeferredMail {
  private readonly keys = new Set<string>();

  add(payload: OutboxPayload | null): void {
    // Old copies of a draft can be removed at any later time, so sending it must not wait for that.
    if (payload?.kind === "deleteDraft") return;
    for (const key of keysOf(payload)) this.keys.add(key);
  }

  has(payload: OutboxPayload | null): boolean {
    return keysOf(payload).some((key) => this.keys.has(key));
  }
}

function keysOf(payload: OutboxPayload | null): string[] {
  if (!payload) return [];
  if (isMailChange(payload)) return payload.ids.map((id) => `m:${id}`);
  // A letter needn't wait for the copies of its draft: once it is queued, they are no longer wanted.
  const isCopy = payload.kind === "saveDraft" || payload.kind === "deleteDraft";
  return isCopy && payload.draftId ? [`d:${payload.draftId}`] : [];
}
