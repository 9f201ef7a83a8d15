import type { BulkOp } from "../../common/records/bulk";
import type { MessageFlagPatch } from "../../common/records/requests";

const BULK_CHUNK = 500;

export const chunk = <T>(items: readonly T[], size = BULK_CHUNK): T[][] =>
  Array.from({ length: Math.ceil(items.length / size) }, (_, n) => items.slice(n * size, (n + 1) * size));

/** Labels and tabs exist only on this computer. */
export const reachesServer = ({ kind }: BulkOp) => kind !== "label" && kind !== "tab";

const PATCHES: Partial<Record<BulkOp["kind"], MessageFlagPatch>> = {
  read: { seen: true },
  unread: { seen: false },
  star: { flagged: true },
  unstar: { flagged: false },
};

export const flagPatch = ({ kind }: BulkOp): MessageFlagPatch | undefined => PATCHES[kind];

/** The opposite patch. It also finds the mail that still needs the change. */
export const invertPatch = (patch: MessageFlagPatch): MessageFlagPatch =>
  Object.fromEntries(Object.entries(patch).map(([flag, value]) => [flag, !value]));
