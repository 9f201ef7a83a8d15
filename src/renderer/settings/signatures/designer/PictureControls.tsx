import { ImagePlus, Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import type { SignatureImage } from "../../../../common/records/accounts";
import { useT } from "../../../i18n/useT";
import { Button } from "../../../ui/Button";
import { IconButton } from "../../../ui/IconButton";
import { Slider } from "../../../ui/Slider";
import { PICTURE_LIMITS, type PictureKind, shownSize } from "../pictures/pictureSizes";

const SIZES = ["small", "medium", "large"] as const;

interface PictureControlsProps {
  kind: PictureKind;
  label: string;
  hint: string;
  image: SignatureImage | null | undefined;
  busy: boolean;
  onPick: () => void;
  onChange: (image: SignatureImage | null) => void;
  children?: ReactNode;
}

/** The controls to choose, resize and remove one of the signature's pictures. */
export function PictureControls(props: PictureControlsProps) {
  const { kind, label, hint, image, busy, onPick, onChange, children } = props;
  const t = useT();
  const { presets, widthMin, sizeMax } = PICTURE_LIMITS[kind];
  const resize = (width: number) => image && onChange({ ...image, ...shownSize(image, width, kind) });
  return (
    <div className="flex min-w-0 flex-col gap-3 rounded-lg border p-3.5">
      <div className="flex h-7 items-center justify-between">
        <h4 className="text-sm font-medium">{label}</h4>
        {image && (
          <IconButton icon={Trash2} label={t("signature.removeLogo")} onClick={() => onChange(null)} />
        )}
      </div>
      {image ? (
        <>
          <div className="grid h-28 place-items-center overflow-hidden rounded-md border bg-white p-1.5">
            <img
              src={image.dataUrl}
              alt={image.alt}
              style={{ width: image.width, height: "auto" }}
              className="max-h-full max-w-full object-contain"
            />
          </div>
          <div className="flex flex-wrap gap-1.5">
            {SIZES.map((size) => (
              <Button key={size} size="sm" onClick={() => resize(presets[size])}>
                {t(`sigb.size.${size}`)}
              </Button>
            ))}
          </div>
          <div className="flex items-center gap-2">
            <Slider
              label={t("sigb.size")}
              valueText={`${image.width} px`}
              min={widthMin}
              max={sizeMax.width}
              value={image.width}
              onChange={resize}
              className="flex-1"
            />
            <span className="text-xs text-muted tabular-nums">{`${image.width} × ${image.height} px`}</span>
          </div>
          {children}
          <Button size="sm" disabled={busy} onClick={onPick}>
            {t(busy ? "sigb.processing" : "signature.replaceLogo")}
          </Button>
        </>
      ) : (
        <Button icon={ImagePlus} disabled={busy} onClick={onPick} className="h-16">
          {t(busy ? "sigb.processing" : "sigb.upload")}
        </Button>
      )}
      <p className="text-xs text-pretty text-muted">{hint}</p>
    </div>
  );
}
