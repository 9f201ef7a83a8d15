import type { AiTranslation } from "../../../common/records/ai";
import { useT } from "../../i18n/useT";
import { AiBadge } from "../shared/AiMarks";

/** A translated message, in place of its own text. */
export function Translation({ text, isPartial }: AiTranslation) {
  const t = useT();
  return (
    <section aria-label={t("ai.translated")} aria-live="polite" className="px-5 pt-2 pb-5">
      <h3 className="mb-2 flex items-center gap-2 text-xs font-medium text-muted">
        <AiBadge />
        {t("ai.translated")}
      </h3>
      {isPartial && (
        <p className="mb-3 rounded-lg bg-caution-soft px-3 py-2 text-sm text-pretty text-caution">
          {t("ai.translatedInPart")}
        </p>
      )}
      <p dir="auto" className="selectable text-left wrap-anywhere whitespace-pre-wrap">
        {text}
      </p>
    </section>
  );
}
