import { Mail, Plus } from "lucide-react";
import { useT } from "../i18n/useT";
import { Button } from "../ui/Button";

/** The mail area when there is no account yet. */
export function EmptyState({ onAdd }: { onAdd: () => void }) {
  const t = useT();
  return (
    <div className="grid flex-1 place-items-center p-8">
      <div className="flex max-w-sm flex-col items-center gap-3 text-center">
        <Mail aria-hidden className="size-12 text-accent" strokeWidth={1.25} />
        <h1 className="text-xl font-semibold">{t("empty.title")}</h1>
        <p className="text-base text-pretty text-muted">{t("empty.body")}</p>
        <Button variant="primary" size="lg" icon={Plus} onClick={onAdd} className="mt-2">
          {t("empty.cta")}
        </Button>
      </div>
    </div>
  );
}
