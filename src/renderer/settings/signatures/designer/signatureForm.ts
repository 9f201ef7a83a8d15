import {
  type Identity,
  NO_SIGNATURE_DETAILS,
  SIGNATURE_DESIGNS,
  type SignatureDesign,
  type SignatureDetails,
} from "../../../../common/records/accounts";
import { renderSignature } from "../../../compose/signature/designs";
import { DEFAULT_SIGNATURE_ACCENT } from "../../../compose/signature/signatureParts";
import type { Translate } from "../../../i18n/useT";

/** The form that the user fills in to design a signature. */
export interface SignatureForm {
  details: SignatureDetails;
  design: SignatureDesign;
}

/** The saved form, or a new one prefilled from the identity. */
export function signatureFormOf({ name, email, signatureDetails, signatureDesign }: Identity): SignatureForm {
  const details = signatureDetails ?? { fullName: name, email };
  const isKnown = signatureDesign && SIGNATURE_DESIGNS.includes(signatureDesign);
  return {
    details: {
      ...NO_SIGNATURE_DETAILS,
      accent: DEFAULT_SIGNATURE_ACCENT,
      ...details,
      social: { ...NO_SIGNATURE_DETAILS.social, ...signatureDetails?.social },
    },
    design: isKnown ? signatureDesign : "modern",
  };
}

export function renderDesignedSignature({ details, design }: SignatureForm, t: Translate) {
  return renderSignature(details, design, {
    phone: t("sigb.label.phone"),
    mobile: t("sigb.label.mobile"),
    email: t("sigb.label.email"),
    website: t("sigb.label.website"),
  });
}

/** The fields that an identity stores for a designed signature. */
export function designedSignatureFields(form: SignatureForm, t: Translate): Partial<Identity> {
  const { html, text } = renderDesignedSignature(form, t);
  return {
    signatureMode: "designer",
    signatureDetails: form.details,
    signatureDesign: form.design,
    signatureHtml: html,
    signatureText: text,
  };
}

/** The design of one address with the name and address of another; null when the first has none. */
export function copiedDesignFields(
  source: Identity,
  target: Identity,
  t: Translate,
): Partial<Identity> | null {
  if (source.signatureMode !== "designer" || !source.signatureDetails || !source.signatureDesign) return null;
  const { details, design } = signatureFormOf(source);
  return designedSignatureFields(
    { design, details: { ...details, fullName: target.name, email: target.email } },
    t,
  );
}
