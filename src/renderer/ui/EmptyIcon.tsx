import type { LucideIcon } from "lucide-react";

/** A calm picture for a list without rows. */
export function EmptyIcon({ icon: Icon }: { icon: LucideIcon }) {
  return (
    <div aria-hidden className="grid size-16 place-items-center rounded-full bg-sunken text-muted">
      <Icon className="size-7" strokeWidth={1.5} />
    </div>
  );
}
