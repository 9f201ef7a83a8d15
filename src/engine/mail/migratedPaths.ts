import type { Draft } from "../../common/records/drafts";
import type { EngineContext } from "../context";

/** Maps attachments stored under the legacy product's folders to their current paths. */
export function withMigratedAttachmentPaths({ deps: { remapPath } }: EngineContext, draft: Draft): Draft {
  if (!remapPath || !draft.attachments.some(({ path }) => path)) return draft;
  const attachments = draft.attachments.map((file) =>
    file.path ? { ...file, path: remapPath(file.path) } : file,
  );
  return { ...draft, attachments };
}
