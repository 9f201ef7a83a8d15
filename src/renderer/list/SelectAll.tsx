import { ChevronDown } from "lucide-react";
import { useT } from "../i18n/useT";
import { SELECT_FILTERS, type SelectFilter, type TriState } from "../store/selection";
import { Checkbox } from "../ui/Checkbox";
import { classes } from "../ui/classes";
import { IconButton } from "../ui/IconButton";
import { MenuButton, MenuItem } from "../ui/Menu";

/** The checkbox above the rows, with a menu of other selections. */
export function SelectAll({
  state,
  onToggle,
  onPick,
  disabled,
}: {
  state: TriState;
  onToggle: () => void;
  onPick: (filter: SelectFilter) => void;
  disabled: boolean;
}) {
  const t = useT();
  const label = t(state === "all" ? "select.none" : "select.all");
  return (
    <div
      className={classes("flex items-center", disabled && "pointer-events-none opacity-40")}
      inert={disabled}
    >
      <Checkbox
        checked={state === "some" ? "mixed" : state === "all"}
        label={label}
        data-tip={label}
        onClick={onToggle}
      />
      <MenuButton
        label={t("select.menu")}
        button={(opener) => (
          <IconButton icon={ChevronDown} size="sm" label={t("select.menu")} className="-mx-0.5" {...opener} />
        )}
      >
        {(close) =>
          SELECT_FILTERS.map((filter) => (
            <MenuItem
              key={filter}
              onSelect={() => {
                close();
                onPick(filter);
              }}
            >
              {t(`select.${filter}`)}
            </MenuItem>
          ))
        }
      </MenuButton>
    </div>
  );
}
