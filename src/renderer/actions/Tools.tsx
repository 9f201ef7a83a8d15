import { Ellipsis, Puzzle } from "lucide-react";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { Button } from "../ui/Button";
import { IconButton } from "../ui/IconButton";
import { type MailAction, nameOf, type Target, useAddedActions } from "./action";

interface ToolsProps {
  actions: readonly MailAction[];
  /** The messages that the toolbar acts on. */
  on: Target;
}

/** A toolbar's buttons: one for each action that applies to its messages. */
export function Tools({ actions, on }: ToolsProps) {
  const t = useT();
  return actions
    .filter(({ when }) => when?.(on) ?? true)
    .map((action) => <Tool key={nameOf(action, t)} action={action} on={on} />);
}

/** Toolbar buttons added by other features. */
export function AddedTools({ place, on }: { place: "reader" | "selection"; on: Target }) {
  return <Tools actions={useAddedActions(place)} on={on} />;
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

function Tool({ action, on }: { action: MailAction; on: Target }) {
  const t = useT();
  const { tip, icon = Puzzle, named, pressed, once, run } = action;
  const name = nameOf(action, t);
  const isOn = pressed?.(on);
  if (named) {
    return (
      <Button look="quiet" size="sm" data-once={once} onClick={() => run(on)}>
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
      data-once={once}
      onClick={() => run(on)}
    />
  );
}
