import { Puzzle } from "lucide-react";
import { useT } from "../../i18n/useT";
import { IconButton } from "../../ui/IconButton";
import { MenuButton, MenuItem } from "../../ui/Menu";
import { runPluginCommand } from "../runPluginCommand";
import { PluginGlyph } from "./PluginGlyph";
import { usePluginButtons } from "./usePluginButtons";

/** The plug-ins' actions for the open message. */
export function MessageActions({ messageId }: { messageId: string }) {
  const t = useT();
  const buttons = usePluginButtons((extensionPoints) => extensionPoints.messageToolbar);
  const actions = usePluginButtons((extensionPoints) => extensionPoints.messageActions);
  return (
    <>
      {buttons.map((button) => (
        <button
          key={button.key}
          type="button"
          aria-label={button.title}
          data-tip={`${button.title} · ${button.pluginName}`}
          onClick={() => void runPluginCommand(button, { source: "messageToolbar", messageId })}
          className="inline-flex h-8 min-w-8 items-center justify-center gap-1.5 rounded-md px-2 text-sm text-muted transition-colors hover:bg-hover hover:text-ink"
        >
          <PluginGlyph src={button.icon} />
          <span className="hidden max-w-32 truncate 2xl:inline">{button.title}</span>
        </button>
      ))}
      {actions.length > 0 && (
        <MenuButton
          label={t("plugins.actions")}
          button={(props) => <IconButton icon={Puzzle} label={t("plugins.actions")} {...props} />}
        >
          {(close) =>
            actions.map((action) => (
              <MenuItem
                key={action.key}
                onSelect={() => {
                  close();
                  void runPluginCommand(action, { source: "messageAction", messageId });
                }}
              >
                <span className="block truncate">{action.title}</span>
                <span className="block truncate text-xs text-muted">{action.pluginName}</span>
              </MenuItem>
            ))
          }
        </MenuButton>
      )}
    </>
  );
}
