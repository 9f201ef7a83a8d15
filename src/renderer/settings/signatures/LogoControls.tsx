import type { SignatureLogo } from "../../../common/records/accounts";
import { useT } from "../../i18n/useT";
import { Button } from "../../ui/Button";
import { Select } from "../../ui/Select";
import { TextField } from "../../ui/TextField";
import { makeSignaturePicture, pickPicture, showPictureError } from "./pictures/signaturePicture";

const POSITIONS = ["left", "right", "top", "bottom"] as const;
const DEFAULT_WIDTH_PX = 120;

interface LogoControlsProps {
  logo: SignatureLogo | null;
  onChange: (logo: SignatureLogo | null) => void;
}

/** The logo beside a free-text signature. */
export function LogoControls({ logo, onChange }: LogoControlsProps) {
  const t = useT();
  const pick = async () => {
    const picked = await pickPicture();
    if (!picked) return;
    const alt = picked.filename.replace(/\.[a-z\d]+$/i, "");
    const { image } = await makeSignaturePicture(picked.dataUrl, "logo", {
      alt,
      width: logo?.width ?? DEFAULT_WIDTH_PX,
    });
    onChange({ dataUrl: image.dataUrl, alt, position: logo?.position ?? "left", width: image.width });
  };
  const onPick = () => void pick().catch(showPictureError);
  return (
    <div className="flex flex-wrap items-center gap-3 border-t px-4 py-3">
      <span className="text-sm font-medium">{t("signature.logo")}</span>
      {logo ? (
        <>
          <img src={logo.dataUrl} alt={logo.alt} className="max-h-8 max-w-24 rounded-sm bg-white" />
          <Select
            label={t("signature.position")}
            value={logo.position}
            options={POSITIONS.map((value) => ({ value, label: t(`signature.pos.${value}`) }))}
            onChange={(position) => onChange({ ...logo, position })}
          />
          <div className="w-20">
            <TextField
              // A new picture may have another width.
              key={logo.dataUrl}
              type="number"
              min={24}
              max={600}
              aria-label={t("signature.width")}
              data-tip={t("signature.width")}
              defaultValue={logo.width}
              className="h-8"
              onChange={(event) =>
                onChange({ ...logo, width: event.target.valueAsNumber || DEFAULT_WIDTH_PX })
              }
            />
          </div>
          <Button size="sm" onClick={onPick}>
            {t("signature.replaceLogo")}
          </Button>
          <Button size="sm" variant="quiet" onClick={() => onChange(null)}>
            {t("signature.removeLogo")}
          </Button>
        </>
      ) : (
        <Button size="sm" onClick={onPick}>
          {t("signature.chooseLogo")}
        </Button>
      )}
    </div>
  );
}
