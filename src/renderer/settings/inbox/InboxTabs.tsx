import { INBOX_CATEGORIES } from "../../../common/records/categories";
import { formatNumber } from "../../format/numbers";
import { useT } from "../../i18n/useT";
import { editSettingsPart } from "../../store/edits";
import { useResponse } from "../../store/useResponse";
import { SettingGroup, SettingRow } from "../SettingRow";
import { SettingToggle } from "../SettingToggle";
import { TabChoice } from "../TabChoice";
import { useSettings } from "../useSettings";

/** Whether the inbox is split into tabs, and into which. */
export function InboxTabs() {
  const t = useT();
  const { inbox } = useSettings();
  const unsorted = useResponse(() => mail.categories.pending())[0] ?? 0;
  return (
    <SettingGroup anchor="inboxTabs">
      <SettingToggle anchor="showTabs" setting="inbox.tabs" />
      <SettingRow anchor="whichTabs" dimmed={!inbox.tabs}>
        <TabChoice
          label={t("inbox.whichTabs")}
          tabs={INBOX_CATEGORIES}
          fixed="primary"
          disabled={!inbox.tabs}
          isChosen={(tab) => inbox.categories.includes(tab)}
          onChange={(tab, chosen) =>
            editSettingsPart("inbox", ({ categories }) => ({
              categories: INBOX_CATEGORIES.filter((one) => (one === tab ? chosen : categories.includes(one))),
            }))
          }
        />
      </SettingRow>
      <SettingToggle anchor="allTab" setting="inbox.allTab" disabled={!inbox.tabs} />
      {unsorted > 0 && (
        <p role="status" className="py-3 text-xs text-muted">
          {t("inbox.sorting", { n: formatNumber(unsorted) })}
        </p>
      )}
    </SettingGroup>
  );
}
