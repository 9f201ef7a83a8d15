import { useEffect, useMemo, useRef, useState } from "react";
import type { Identity, SignatureDetails } from "../../../../common/records/accounts";
import { designUses } from "../../../compose/signature/designs";
import { DEFAULT_SIGNATURE_ACCENT } from "../../../compose/signature/signatureParts";
import { useT } from "../../../i18n/useT";
import { Button } from "../../../ui/Button";
import { SegmentedControl } from "../../../ui/SegmentedControl";
import { SignaturePreview } from "../SignaturePreview";
import { DesignPicker } from "./DesignPicker";
import { DetailFields, SocialFields } from "./DetailFields";
import { LogoField, PhotoField } from "./PictureFields";
import { designedSignatureFields, renderDesignedSignature, signatureFormOf } from "./signatureForm";

interface DesignerProps {
  identity: Identity;
  onChange: (patch: Partial<Identity>) => void;
  /** Called with the finished signature when the user wants to edit it freely, without the form. */
  onCustomize: (html: string) => void;
  /** Called when the user starts a signature without a design. */
  onBlank: () => void;
}

/** Builds a signature from a form and one of six designs. */
export function Designer({ identity, onChange, onCustomize, onBlank }: DesignerProps) {
  const t = useT();
  const [form, setForm] = useState(() => signatureFormOf(identity));
  const { details, design } = form;
  const { html } = useMemo(() => renderDesignedSignature(form, t), [form, t]);
  /** The form may have changed by the time a picture is ready, so this patches the latest state. */
  const change = (patch: Partial<SignatureDetails>) =>
    setForm((now) => ({ ...now, details: { ...now.details, ...patch } }));

  const lastReported = useRef({ form, t });
  useEffect(() => {
    if (lastReported.current.form === form && lastReported.current.t === t) return;
    lastReported.current = { form, t };
    onChange(designedSignatureFields(form, t));
  }, [form, t, onChange]);

  const uses = designUses(design);
  return (
    <>
      <DesignPicker form={form} onChoose={(chosen) => setForm((now) => ({ ...now, design: chosen }))} />
      <Preview html={html} />
      <DetailFields details={details} onChange={change} />
      <div className="grid gap-4 sm:grid-cols-2">
        <LogoField details={details} isInDesign={uses.logo} onChange={(logo) => change({ logo })} />
        <PhotoField details={details} isInDesign={uses.photo} onChange={(photo) => change({ photo })} />
      </div>
      <SocialFields details={details} onChange={change} />
      <div className="flex flex-wrap items-center gap-3">
        <label className="flex items-center gap-2 text-sm font-medium">
          {t("sigb.accent")}
          <input
            type="color"
            value={details.accent}
            onChange={(event) => change({ accent: event.target.value })}
            className="h-8 w-10 rounded-md border border-line-strong bg-raised p-1"
          />
        </label>
        {details.accent.toLowerCase() !== DEFAULT_SIGNATURE_ACCENT && (
          <Button variant="quiet" size="sm" onClick={() => change({ accent: DEFAULT_SIGNATURE_ACCENT })}>
            {t("sigb.resetAccent")}
          </Button>
        )}
        <span className="flex-1" />
        <Button disabled={!html} onClick={() => onCustomize(html)}>
          {t("sigb.customize")}
        </Button>
        <Button onClick={onBlank}>{t("sigb.blank")}</Button>
      </div>
    </>
  );
}

function Preview({ html }: { html: string }) {
  const t = useT();
  const [background, setBackground] = useState<"light" | "dark">("light");
  const isDark = background === "dark";
  return (
    <div>
      <div className="flex items-center justify-between pb-2">
        <h3 className="text-sm font-semibold">{t("signature.preview")}</h3>
        <SegmentedControl
          label={t("signature.preview")}
          value={background}
          options={[
            { value: "light", label: t("sigb.light") },
            { value: "dark", label: t("sigb.dark") },
          ]}
          onChange={setBackground}
        />
      </div>
      <div className="overflow-hidden rounded-lg border">
        {html ? (
          <SignaturePreview html={html} inverted={isDark} className="p-5" />
        ) : (
          <p className="p-5 text-center text-sm text-muted">{t("sigb.emptyPreview")}</p>
        )}
      </div>
      {isDark && <p className="pt-2 text-xs text-pretty text-muted">{t("sigb.darkNote")}</p>}
    </div>
  );
}
