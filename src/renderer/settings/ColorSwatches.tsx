import { Check } from "lucide-react";
import { Radio, RadioGroup } from "../ui/RadioGroup";

interface ColorSwatchesProps {
  colors: readonly string[];
  value: string;
  label: string;
  /** The accessible name of the nth colour, counted from 1. */
  nameOf: (n: number) => string;
  /** Choosing closes the group, so the arrow keys only move the focus. */
  closesOnChoice?: boolean;
  onChange: (color: string) => void;
}

export function ColorSwatches({
  colors,
  value,
  label,
  nameOf,
  closesOnChoice,
  onChange,
}: ColorSwatchesProps) {
  return (
    <RadioGroup label={label} closesOnChoice={closesOnChoice} className="flex flex-wrap gap-2 p-1">
      {colors.map((color, index) => {
        const chosen = color.toLowerCase() === value.toLowerCase();
        return (
          <Radio
            key={color}
            checked={chosen}
            aria-label={nameOf(index + 1)}
            data-tip={nameOf(index + 1)}
            onClick={() => chosen || onChange(color)}
            className="grid size-6 place-items-center rounded-full text-white"
            style={{ background: color }}
          >
            {chosen && <Check aria-hidden className="size-3.5" strokeWidth={3} />}
          </Radio>
        );
      })}
    </RadioGroup>
  );
}
