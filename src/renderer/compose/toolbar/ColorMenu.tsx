import { Baseline } from "lucide-react";
import { useT } from "../../i18n/useT";
import { ColorPanel } from "./ColorPanel";
import { Pop } from "./Pop";
import type { RunCommand, ToolMenuProps } from "./toolState";

export function ColorMenu({ state, run }: ToolMenuProps) {
  const t = useT();
  const trigger = (
    <span className="relative grid place-items-center">
      <Baseline aria-hidden className="size-4" />
      <span
        className="absolute inset-x-0 bottom-0 h-0.75 rounded-full"
        style={{ background: state.colour ?? "currentColor" }}
      />
    </span>
  );
  return (
    <Pop label={t("editor.color")} trigger={trigger} role="dialog">
      {(close) => {
        const apply = (command: Parameters<RunCommand>[0]) => {
          run(command);
          close();
        };
        return (
          <div className="flex">
            <ColorPanel
              title={t("editor.colorText")}
              current={state.colour}
              onPick={(colour) => apply((chain) => chain.setColor(colour))}
              onRemove={() => apply((chain) => chain.unsetColor())}
            />
            <ColorPanel
              title={t("editor.colorHighlight")}
              current={state.highlight}
              onPick={(colour) => apply((chain) => chain.setBackground(colour))}
              onRemove={() => apply((chain) => chain.unsetBackground())}
            />
          </div>
        );
      }}
    </Pop>
  );
}
