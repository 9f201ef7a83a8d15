import { Ellipsis, Puzzle } from "lucide-react";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { Button } from "../ui/Button";
import { IconButton } from "../ui/IconButton";
import { actionLabel, type MailAction, type Target, useAddedActions } from "./action";

interface ToolsProps {
  actions: readonly MailAction[];
  /** The messages that the toolbar acts on. */
  target: Target;
}

/** A toolbar's buttons: one for each action that applies to its messages. */
export function Tools({ actions, target }: ToolsProps) {
  const t = useT();
  return actions
    .filter(({ when }) => when?.(target) ?? true)
    .map((action) => <Tool key={actionLabel(action, t)} action={action} target={target} />);
}

/** Toolbar buttons added by other features. */
export function AddedTools({ place, target }: { place: "reader" | "selection"; target: Target }) {
  return <Tools actions={useAddedActions(place)} target={target} />;
}

/** Opens the menu of all actions for the given messages. */
export function MoreActions({ ids }: { ids: string[] }) {
  const t = useT();
  return (
    <IconButton
      icon={Ellipsis}
      label={t("list.more")}
      onClick={({ currentTarget: opener }) => {
        const { menu, openMenu, closeMenu } = useStore.getState();
        const { left, bottom } = opener.getBoundingClientRect();
        if (menu?.opener === opener) closeMenu();
        else openMenu({ ids, x: left, y: bottom + 4, opener });
      }}
    />
  );
}

function Tool({ action, target }: { action: MailAction; target: Target }) {
  const t = useT();
  const { tip, icon = Puzzle, showsLabel, isToggledOn, ignoreDoubleClick, run } = action;
  const name = actionLabel(action, t);
  const isOn = isToggledOn?.(target);
  if (showsLabel) {
    return (
      <Button
        variant="quiet"
        size="sm"
        data-ignore-double-click={ignoreDoubleClick}
        onClick={() => run(target)}
      >
        {name}
      </Button>
    );
  }
  return (
    <IconButton
      icon={icon}
      label={tip ? t(tip) : name}
      aria-pressed={isOn}
      iconClass={isOn ? "fill-current text-star" : ""}
      data-ignore-double-click={ignoreDoubleClick}
      onClick={() => run(target)}
    />
  );
}
