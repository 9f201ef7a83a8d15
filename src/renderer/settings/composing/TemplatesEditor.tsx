import { Plus, Zap } from "lucide-react";
import { NEW_TEMPLATE, type Template } from "../../../common/records/templates";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { Button } from "../../ui/Button";
import { IconButton } from "../../ui/IconButton";
import { OrderedRow, OrderedRows } from "../OrderedRow";
import { SettingBlock } from "../SettingRow";
import { useOrderedList } from "../useOrderedList";
import { TemplateForm } from "./TemplateForm";

/** How many templates can be offered as quick replies. */
const QUICK_MAX = 3;
const PREVIEW_LENGTH = 140;

export function TemplatesEditor() {
  const t = useT();
  const templates = useOrderedList("templates", mail.templates);
  const { showToast } = useStore.getState();

  const toggleQuick = (template: Template) => {
    const otherQuickCount = templates.items.filter(({ id, quick }) => quick && id !== template.id).length;
    if (!template.quick && otherQuickCount >= QUICK_MAX) showToast(t("templates.quickLimit"));
    else void templates.save({ ...template, quick: !template.quick });
  };

  return (
    <SettingBlock anchor="templates">
      <OrderedRows
        list={templates}
        form={<TemplateForm templates={templates} />}
        emptyText={t("templates.empty")}
      >
        {(template, index) => (
          <OrderedRow
            list={templates}
            index={index}
            text={template.text.replace(/\s+/g, " ").slice(0, PREVIEW_LENGTH)}
            detail={
              template.subject && (
                <span className="min-w-16 flex-1 truncate text-xs text-muted">
                  {t("templates.subjectPrefix", { subject: template.subject })}
                </span>
              )
            }
            deleteQuestion={t("templates.confirmDelete")}
          >
            <IconButton
              icon={Zap}
              label={t(template.quick ? "templates.quickOn" : "templates.quickOff")}
              aria-pressed={template.quick}
              iconClass={template.quick ? "fill-current text-star" : ""}
              onClick={() => toggleQuick(template)}
            />
          </OrderedRow>
        )}
      </OrderedRows>
      <Button
        icon={Plus}
        disabled={templates.edited !== null}
        onClick={() => templates.edit(NEW_TEMPLATE)}
        className="mt-3"
      >
        {t("templates.new")}
      </Button>
    </SettingBlock>
  );
}
