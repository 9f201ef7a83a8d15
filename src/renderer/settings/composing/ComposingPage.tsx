import { useT } from "../../i18n/useT";
import { editSettings } from "../../store/edits";
import { SettingGroup, SettingSelect } from "../SettingRow";
import { useSettings } from "../useSettings";
import { ComposeDefaults } from "./ComposeDefaults";
import { TemplatesEditor } from "./TemplatesEditor";

const UNDO_SECONDS = [0, 5, 10, 20, 30];

export function ComposingPage() {
  const t = useT();
  const settings = useSettings();
  const seconds = [...new Set([...UNDO_SECONDS, settings.undoSendSeconds])].sort((a, b) => a - b);
  return (
    <>
      <SettingGroup>
        <SettingSelect
          anchor="defaultReply"
          value={settings.defaultReplyAll ? "all" : "one"}
          options={(["one", "all"] as const).map((value) => ({ value, label: t(`settings.reply.${value}`) }))}
          onChange={(reply) => editSettings(() => ({ defaultReplyAll: reply === "all" }))}
        />
        <SettingSelect
          anchor="undoSend"
          value={String(settings.undoSendSeconds)}
          options={seconds.map((n) => ({
            value: String(n),
            label: n === 0 ? t("settings.off") : t("settings.seconds", { n }),
          }))}
          onChange={(n) => editSettings(() => ({ undoSendSeconds: Number(n) }))}
        />
      </SettingGroup>
      <ComposeDefaults />
      <TemplatesEditor />
    </>
  );
}
