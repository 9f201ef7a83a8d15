import type { StatusObject } from "imapflow";
import type { Folder } from "../../common/records/accounts";
import { HOUR_MS } from "../../common/time";

const COMPARE_EVERY_MS = 12 * HOUR_MS;

/** Four numbers that describe a folder on the server. If they are unchanged, so is the folder. */
export interface FolderState {
  uidValidity: number | null;
  /** Null if the server doesn't count changes; finding changed flags then means reading all of them. */
  modseq: bigint | null;
  uidNext: number;
  messages: number;
}

export const toFolderState = ({
  uidValidity,
  highestModseq,
  uidNext,
  messages,
}: StatusObject): FolderState => ({
  uidValidity: Number(uidValidity) || null,
  modseq: highestModseq ?? null,
  uidNext: uidNext ?? 0,
  messages: messages ?? 0,
});

/** Where the next sync continues, and when the folder's last scheduled full comparison was. */
export const cursorOf = ({ modseq, uidNext, messages }: FolderState, comparedAt: number): string =>
  `${modseq ? `${modseq} ` : ""}uidnext:${uidNext} messages:${messages} compared:${comparedAt}`;

/** Any part can be missing from a cursor that an earlier version wrote. */
export function readCursor({ syncCursor }: Pick<Folder, "syncCursor">) {
  const read = (part: RegExp) => part.exec(syncCursor ?? "")?.[1];
  const modseq = read(/^(\d+)/);
  const messages = read(/messages:(\d+)/);
  return {
    modseq: modseq ? BigInt(modseq) : null,
    uidNext: Number(read(/uidnext:(\d+)/)) || null,
    messages: messages === undefined ? null : Number(messages),
    comparedAt: Number(read(/compared:(\d+)/) ?? 0),
  };
}

export const isUnchanged = (folder: Folder, state: FolderState): boolean =>
  state.modseq !== null &&
  state.uidValidity === folder.uidValidity &&
  cursorOf(state, readCursor(folder).comparedAt) === folder.syncCursor;

/** Every folder is compared in full now and then, even if its numbers haven't changed. The clock can also go back. */
export const isComparisonDue = (folder: Folder): boolean =>
  Math.abs(Date.now() - readCursor(folder).comparedAt) > COMPARE_EVERY_MS;

/** Whether a message arrived after the folder's last sync. Such mail is left to the next sync, which announces it. */
export const isNewSinceSync = (folder: Pick<Folder, "syncCursor">, uid: number): boolean =>
  uid >= (readCursor(folder).uidNext ?? Number.POSITIVE_INFINITY);
