import { Trash2 } from "lucide-react";
import { useState } from "react";
import { INBOX_CATEGORIES, type InboxCategory } from "../../../common/records/categories";
import { formatNumber } from "../../format/numbers";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { tabKey } from "../../store/tabs";
import { useResponse } from "../../store/useResponse";
import { showFailure } from "../../toasts/showFailure";
import { Button } from "../../ui/Button";
import { Form } from "../../ui/Form";
import { IconButton } from "../../ui/IconButton";
import { Select } from "../../ui/Select";
import { TextField } from "../../ui/TextField";
import { SettingGroup } from "../SettingRow";

/** The senders whose mail always goes to the same tab. */
export function SenderRules() {
  const t = useT();
  const [rules, reload] = useResponse(() => mail.categories.overrides());
  return (
    <SettingGroup anchor="senderRules">
      {!rules?.length && <p className="py-3 text-sm text-muted">{t("inbox.noSenders")}</p>}
      {rules?.map(({ sender, category }) => (
        <fieldset key={sender} aria-label={sender} className="flex min-w-0 items-center gap-3 py-2">
          <span data-tip={sender} className="min-w-0 flex-1 truncate text-sm">
            {sender}
          </span>
          <TabSelect
            value={category}
            onChange={(tab) => void mail.categories.always(sender, tab).then(reload, showFailure)}
          />
          <IconButton
            icon={Trash2}
            label={t("inbox.removeSender", { sender })}
            onClick={() => void mail.categories.removeOverride(sender).then(reload, showFailure)}
          />
        </fieldset>
      ))}
      <NewSender onAdded={reload} />
    </SettingGroup>
  );
}

function TabSelect({ value, onChange }: { value: InboxCategory; onChange: (tab: InboxCategory) => void }) {
  const t = useT();
  return (
    <Select
      className="h-9"
      label={t("rules.chooseTab")}
      value={value}
      options={INBOX_CATEGORIES.map((tab) => ({ value: tab, label: t(tabKey(tab)) }))}
      onChange={onChange}
    />
  );
}

function NewSender({ onAdded }: { onAdded: () => void }) {
  const t = useT();
  const [text, setText] = useState("");
  const [tab, setTab] = useState<InboxCategory>("promotions");
  const add = async () => {
    if (!text.trim()) return;
    const { showToast } = useStore.getState();
    const sender = await mail.categories.normalizeSender(text);
    if (!sender) return showToast(t("inbox.invalidSender"));
    // Sorts the sender's existing and future mail into the tab.
    const moved = await mail.categories.always(sender, tab);
    setText("");
    showToast(t("inbox.senderSaved", { n: formatNumber(moved) }));
    onAdded();
  };
  return (
    <Form onSubmit={add} className="flex items-center gap-2 py-3">
      <TextField
        aria-label={t("inbox.senders")}
        placeholder={t("inbox.senderPlaceholder")}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <TabSelect value={tab} onChange={setTab} />
      <Button type="submit" aria-disabled={!text.trim()} className="h-9">
        {t("inbox.add")}
      </Button>
    </Form>
  );
}
