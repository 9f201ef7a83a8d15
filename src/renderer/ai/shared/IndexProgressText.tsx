import type { IndexStatus } from "../../../common/records/ai";
import { formatBytes, formatNumber } from "../../format/numbers";
import { useT } from "../../i18n/useT";

/** How much of the mailbox has been indexed. */
export function IndexProgressText({ status: { done, total, bytes } }: { status: IndexStatus }) {
  const t = useT();
  return t("ai.indexLine", {
    done: formatNumber(done),
    total: formatNumber(total),
    size: formatBytes(bytes),
  });
}
