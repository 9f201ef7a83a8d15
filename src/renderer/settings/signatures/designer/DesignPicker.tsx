import { useDeferredValue } from "react";
import { SIGNATURE_DESIGNS, type SignatureDesign } from "../../../../common/records/accounts";
import { useT } from "../../../i18n/useT";
import { classes } from "../../../ui/classes";
import { Radio, RadioGroup } from "../../../ui/RadioGroup";
import { SignaturePreview } from "../SignaturePreview";
import { renderDesignedSignature, type SignatureForm } from "./signatureForm";

/** The six designs, each filled in with the form's values. */
export function DesignPicker({
  form,
  onChoose,
}: {
  form: SignatureForm;
  onChoose: (design: SignatureDesign) => void;
}) {
  const t = useT();
  /** Typing takes priority over updating the previews. */
  const deferredForm = useDeferredValue(form);
  return (
    <div>
      <h3 className="pb-2 text-sm font-semibold">{t("sigb.pickDesign")}</h3>
      <RadioGroup label={t("sigb.pickDesign")} className="grid grid-cols-3 gap-3">
        {SIGNATURE_DESIGNS.map((design) => {
          const isChosen = design === form.design;
          return (
            <Radio
              key={design}
              checked={isChosen}
              aria-label={t(`sigb.d.${design}`)}
              onClick={() => onChoose(design)}
              className="group min-w-0 rounded-lg text-xs"
            >
              <span
                className={classes(
                  "block h-24 overflow-hidden rounded-lg border-2 bg-white p-1.5",
                  isChosen ? "border-accent" : "border-line group-hover:border-line-strong",
                )}
              >
                <span className="block w-[200%] origin-top-left scale-50 text-left">
                  <SignaturePreview html={renderDesignedSignature({ ...deferredForm, design }, t).html} />
                </span>
              </span>
              <span className={classes("block pt-1.5", isChosen ? "font-semibold" : "text-muted")}>
                {t(`sigb.d.${design}`)}
              </span>
            </Radio>
          );
        })}
      </RadioGroup>
    </div>
  );
}
