import { Check, CheckCheck } from "lucide-react";
import type { ReadStatus } from "../../common/records/tracking";
import { TICK_COLOR } from "./summaries";

export function Tick({
  status,
  size = 13,
  className = "",
}: {
  status: ReadStatus;
  size?: number;
  className?: string;
}) {
  const Mark = status === "delivered" ? Check : CheckCheck;
  return (
    <Mark
      size={size}
      strokeWidth={2.5}
      color={TICK_COLOR[status]}
      className={`shrink-0 ${className}`}
      data-tick={status}
      aria-hidden="true"
    />
  );
}
