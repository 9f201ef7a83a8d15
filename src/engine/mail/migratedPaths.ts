import type { Draft } from "../../common/records/drafts";
import { remapLegacyPath } from "../../core/files/legacyPaths";
import type { EngineContext } from "../context";

/** Finds the files of a draft whose data folder was moved or copied since. */
export function withMigratedAttachmentPaths({ paths }: EngineContext, draft: Draft): Draft {
  const attachments = draft.attachments.map((file) =>
    file.path ? { ...file, path: remapLegacyPath(file.path, paths.userData) } : file,
  );
  return { ...draft, attachments };
}
