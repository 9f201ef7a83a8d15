import { ToolbarButton } from "../../compose/toolbar/ToolbarButton";
import { runPluginCommand } from "../runPluginCommand";
import { PluginGlyph } from "./PluginGlyph";
import { usePluginButtons } from "./usePluginButtons";

/** The plug-ins' buttons for the letter that is being written. */
export function ComposeButtons({ draftId }: { draftId: string }) {
  return usePluginButtons((extensionPoints) => extensionPoints.composeToolbar).map((button) => (
    <ToolbarButton
      key={button.key}
      label={button.title}
      data-tip={`${button.title} · ${button.pluginName}`}
      className="gap-1.5 px-1.5"
      onClick={() => void runPluginCommand(button, { source: "composeToolbar", draftId })}
    >
      <PluginGlyph src={button.icon} />
      <span className="max-w-32 truncate">{button.title}</span>
    </ToolbarButton>
  ));
}
