import { useState } from "react";
import { useT } from "../../i18n/useT";
import { Button } from "../../ui/Button";
import { PALETTE } from "../editor/formats";

interface ColorPanelProps {
  title: string;
  /** #rrggbb. */
  current: string | null;
  onPick: (colour: string) => void;
  onRemove: () => void;
}

export function ColorPanel({ title, current, onPick, onRemove }: ColorPanelProps) {
  const t = useT();
  const [custom, setCustom] = useState({ colour: current ?? "#000000", changed: false });
  return (
    <section className="flex flex-col gap-2 p-2">
      <h3 className="text-xs font-semibold">{title}</h3>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would add a border */}
      <div role="group" aria-label={title} className="grid grid-cols-8 gap-1">
        {PALETTE.flat().map((colour) => (
          <button
            key={colour}
            type="button"
            aria-label={colour}
            aria-pressed={colour === current}
            title={colour}
            onClick={() => onPick(colour)}
            style={{ background: colour }}
            className="size-5 rounded-sm border border-line-strong transition-transform hover:scale-115 aria-pressed:ring-2 aria-pressed:ring-accent"
          />
        ))}
      </div>
      <div className="flex items-center gap-2 text-xs">
        <input
          type="color"
          aria-label={`${title}: ${t("editor.colorCustom")}`}
          value={custom.colour}
          onChange={(event) => setCustom({ colour: event.target.value, changed: true })}
          onBlur={() => custom.changed && onPick(custom.colour)}
          className="h-6 w-8 rounded-sm border border-line-strong bg-transparent p-0.5"
        />
        <span className="flex-1">{t("editor.colorCustom")}</span>
        <Button size="sm" onClick={() => onPick(custom.colour)}>
          OK
        </Button>
      </div>
      <Button size="sm" variant="quiet" onClick={onRemove}>
        {t("editor.colorRemove")}
      </Button>
    </section>
  );
}
