import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import { restoreLostFocus } from "../../ui/restoreLostFocus";
import { AiBadge } from "./AiMarks";

interface AiScreenProps {
  icon: LucideIcon;
  title: string;
  hint: string;
  children: ReactNode;
}

/** A screen that shows what AI has found. */
export function AiScreen({ icon: Icon, title, hint, children }: AiScreenProps) {
  return (
    <section
      ref={restoreLostFocus}
      className="min-w-0 flex-1 overflow-y-auto [scrollbar-gutter:stable_both-edges]"
    >
      <div className="mx-auto max-w-3xl px-6 py-6">
        <header className="mb-4">
          <h1 className="flex items-center gap-2.5 text-xl font-semibold">
            <Icon aria-hidden className="size-5 text-muted" />
            {title}
            <AiBadge />
          </h1>
          <p className="text-sm text-pretty text-muted">{hint}</p>
        </header>
        {children}
      </div>
    </section>
  );
}
