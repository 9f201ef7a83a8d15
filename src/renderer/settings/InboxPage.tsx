import { INBOX_CATEGORIES } from "../../common/records/categories";
import { useT } from "../i18n/useT";
import { tabKey } from "../store/tabs";
import { BlockedSenders } from "./BlockedSenders";
import { LabelsEditor } from "./LabelsEditor";
import { SenderRules } from "./SenderRules";
import { SettingGroup, SettingSwitch } from "./SettingRow";
import { useSettings } from "./useSettings";

export function InboxPage() {
  const t = useT();
  const { settings, save } = useSettings();
  const { inbox } = settings;
  const change = (patch: Partial<typeof inbox>) => save({ inbox: { ...inbox, ...patch } });
  return (
    <>
      <SettingGroup title={t("inbox.tabs")}>
        <SettingSwitch
          anchor="inboxTabs"
          label={t("inbox.showTabs")}
          hint={t("inbox.tabsHint")}
          checked={inbox.tabs}
          onChange={(tabs) => change({ tabs })}
        />
        {inbox.tabs && (
          <SettingSwitch
            anchor="allTab"
            label={t("inbox.showAll")}
            hint={t("inbox.showAllHint")}
            checked={inbox.allTab}
            onChange={(allTab) => change({ allTab })}
          />
        )}
        {inbox.tabs &&
          INBOX_CATEGORIES.filter((tab) => tab !== "primary").map((tab) => (
            <SettingSwitch
              key={tab}
              anchor={`tab.${tab}`}
              label={t(tabKey(tab))}
              checked={inbox.categories.includes(tab)}
              onChange={(on) =>
                change({
                  categories: on
                    ? [...inbox.categories, tab]
                    : inbox.categories.filter((shown) => shown !== tab),
                })
              }
            />
          ))}
      </SettingGroup>
      <SenderRules />
      <LabelsEditor />
      <BlockedSenders />
    </>
  );
}
