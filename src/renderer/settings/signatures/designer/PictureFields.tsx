import { useRef } from "react";
import type { SignatureDetails, SignatureImage } from "../../../../common/records/accounts";
import { formatNumber } from "../../../format/numbers";
import { t as translate } from "../../../i18n/t";
import { useT } from "../../../i18n/useT";
import { useStore } from "../../../store/store";
import { Switch } from "../../../ui/Switch";
import { useBusy } from "../../../ui/useBusy";
import type { PictureKind } from "../pictures/pictureSizes";
import {
  type MadePicture,
  makeSignaturePicture,
  pickPicture,
  showPictureError,
} from "../pictures/signaturePicture";
import { PictureControls } from "./PictureControls";

interface FieldProps {
  details: SignatureDetails;
  /** Whether the design has a place for it. */
  isInDesign: boolean;
  onChange: (image: SignatureImage | null) => void;
}

const toast = (text: string) => useStore.getState().showToast(text);

function showPictureSize({ image, bytes }: MadePicture): void {
  const kb = formatNumber(Math.max(1, Math.round(bytes / 1024)));
  toast(translate("sigb.resized", { w: image.naturalWidth, h: image.naturalHeight, kb }));
}

/** Picks and prepares pictures. An unusable picture is reported and changes nothing. */
function usePictureMaker(kind: PictureKind, image: SignatureImage | null | undefined, alt: string) {
  const [busy, whileBusy] = useBusy(showPictureError);
  /** The original picture, which is a better source than the small stored one. */
  const source = useRef<string | null>(null);
  const make = (from: string, plate = false) =>
    makeSignaturePicture(from, kind, { alt, width: image?.width, plate });
  return { busy, source, whileBusy, make };
}

export function PhotoField({ details, isInDesign, onChange }: FieldProps) {
  const t = useT();
  const { photo, fullName } = details;
  const { busy, whileBusy, make } = usePictureMaker("photo", photo, fullName || t("sigb.photo"));
  const pick = () =>
    whileBusy(async () => {
      const picked = await pickPicture();
      if (!picked) return;
      const made = await make(picked.dataUrl);
      onChange(made.image);
      showPictureSize(made);
    });
  return (
    <PictureControls
      kind="photo"
      label={t("sigb.photo")}
      hint={t(isInDesign ? "sigb.photoHint" : "sigb.photoOnlyCard")}
      image={photo}
      busy={busy}
      onPick={() => void pick()}
      onChange={onChange}
    />
  );
}

/** Dark artwork would vanish on a dark background, so it gets a white plate. */
export function LogoField({ details, isInDesign, onChange }: FieldProps) {
  const t = useT();
  const { logo, company } = details;
  const { busy, source, whileBusy, make } = usePictureMaker("logo", logo, company || t("sigb.logo"));
  const pick = () =>
    whileBusy(async () => {
      const picked = await pickPicture();
      if (!picked) return;
      const made = await make(picked.dataUrl);
      if (made.image.darkOnTransparent) {
        const plated = await make(picked.dataUrl, true);
        onChange({ ...plated.image, darkOnTransparent: true });
        toast(translate("sigb.plateAuto"));
      } else {
        onChange(made.image);
        showPictureSize(made);
      }
      source.current = picked.dataUrl;
    });
  const setPlate = (plate: boolean) =>
    whileBusy(async () => {
      const made = await make(source.current ?? logo!.dataUrl, plate);
      onChange(plate ? { ...made.image, darkOnTransparent: logo!.darkOnTransparent } : made.image);
      showPictureSize(made);
    });
  return (
    <PictureControls
      kind="logo"
      label={t("sigb.logo")}
      hint={t(isInDesign ? "sigb.logoHint" : "sigb.notInDesign")}
      image={logo}
      busy={busy}
      onPick={() => void pick()}
      onChange={onChange}
    >
      {logo && (
        <div className="flex items-start gap-3 text-xs">
          <span className="min-w-0 flex-1 text-pretty">{t("sigb.logoPlate")}</span>
          <Switch
            label={t("sigb.logoPlate")}
            checked={logo.plate === true}
            disabled={busy}
            onChange={(plate) => void setPlate(plate)}
          />
        </div>
      )}
      {logo?.darkOnTransparent && !logo.plate && (
        <p className="text-xs text-pretty text-caution">{t("sigb.darkLogoWarning")}</p>
      )}
    </PictureControls>
  );
}
