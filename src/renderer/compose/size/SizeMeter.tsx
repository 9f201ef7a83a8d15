import { TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import type { SizeLimit } from "../../../common/records/sync";
import { useT } from "../../i18n/useT";
import { classes } from "../../ui/classes";
import { meterText, meterTitle, overText, type SizeState } from "./sizeState";

const FILL = { ok: "bg-accent", near: "bg-caution", over: "bg-danger" };

export function SizeMeter({ state, limit }: { state: SizeState; limit: SizeLimit }) {
  const t = useT();
  const { verdict, estimate } = state;
  const percent = Math.min(100, Math.round((estimate.total / limit.bytes) * 100));
  return (
    <div
      data-state={verdict}
      data-source={limit.source}
      data-tip={meterTitle(limit, t)}
      className="flex h-7 shrink-0 items-center gap-2 text-xs text-muted"
    >
      <span className="h-1 w-24 overflow-hidden rounded-full bg-pressed">
        <span className={classes("block h-full", FILL[verdict])} style={{ width: `${percent}%` }} />
      </span>
      <span className={classes(verdict !== "ok" && "font-medium text-ink")}>
        {meterText(estimate.total, limit, t)}
      </span>
    </div>
  );
}

/** Says that the message is too big, and offers ways to fix that. */
export function OverLimitNotice({
  total,
  limit,
  children,
}: {
  total: number;
  limit: SizeLimit;
  children: ReactNode;
}) {
  const t = useT();
  return (
    <div className="mx-3 mb-2 flex flex-col gap-2 rounded-lg bg-danger-soft px-3 py-2 text-sm">
      <span role="alert" className="text-pretty">
        <TriangleAlert aria-hidden className="mr-2 mb-0.5 inline size-4 text-danger" />
        {overText(total, limit, t)}
      </span>
      <span className="flex flex-wrap gap-1.5">{children}</span>
    </div>
  );
}
