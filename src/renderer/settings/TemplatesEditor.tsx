import { Plus, Zap } from "lucide-react";
import { useMemo, useState } from "react";
import type { Template } from "../../common/records/templates";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { Button } from "../ui/Button";
import { Checkbox } from "../ui/Checkbox";
import { IconButton } from "../ui/IconButton";
import { TextArea, TextField } from "../ui/TextField";
import { AccountSelect } from "./AccountSelect";
import { AccountChip, OrderedRow } from "./OrderedRow";
import { useOrderedList } from "./useOrderedList";

const QUICK_MAX = 3;
const PREVIEW_LENGTH = 140;
const NEW_TEMPLATE: Template = {
  id: "",
  accountId: null,
  name: "",
  subject: "",
  html: "",
  text: "",
  quick: false,
  position: 0,
  updatedAt: "",
};

export function TemplatesEditor() {
  const t = useT();
  const requests = useMemo(() => mail.templates, []);
  const templates = useOrderedList<Template>(requests);
  const [editing, setEditing] = useState<Template | null>(null);
  const { showToast } = useStore.getState();

  const save = async () => {
    const { name, text, html } = editing!;
    if (!name.trim()) showToast(t("templates.needName"));
    else if (!text.trim() && !html.trim()) showToast(t("templates.emptyBody"));
    else if (await templates.save(editing!)) setEditing(null);
  };
  const toggleQuick = (template: Template) => {
    const others = templates.items.filter(({ id, quick }) => quick && id !== template.id).length;
    if (!template.quick && others >= QUICK_MAX) showToast(t("templates.quickLimit"));
    else void templates.save({ ...template, quick: !template.quick });
  };
  const form = editing && (
    <TemplateForm
      key={editing.id}
      template={editing}
      onChange={setEditing}
      onSave={() => void save()}
      onCancel={() => setEditing(null)}
    />
  );

  return (
    <section data-setting="templates" className="pb-6">
      <h3 className="text-sm font-semibold">{t("settings.templates")}</h3>
      <p className="pb-3 text-xs text-pretty text-muted">{t("templates.intro")}</p>
      {templates.items.length === 0 && !editing ? (
        <p className="rounded-lg border border-dashed p-5 text-center text-sm text-muted">
          {t("templates.empty")}
        </p>
      ) : (
        <div className="divide-y rounded-lg border px-4">
          {templates.items.map((template, index) =>
            template.id === editing?.id ? (
              <div key={template.id}>{form}</div>
            ) : (
              <OrderedRow
                key={template.id}
                list={templates}
                index={index}
                deleteQuestion={t("templates.confirmDelete")}
                onEdit={() => setEditing(template)}
              >
                <IconButton
                  icon={Zap}
                  label={t(template.quick ? "templates.quickOn" : "templates.quickOff")}
                  aria-pressed={template.quick}
                  iconClass={template.quick ? "fill-current text-star" : ""}
                  onClick={() => toggleQuick(template)}
                />
                <TemplateSummary template={template} />
              </OrderedRow>
            ),
          )}
          {editing?.id === "" && form}
        </div>
      )}
      <Button
        icon={Plus}
        disabled={editing !== null}
        onClick={() => setEditing(NEW_TEMPLATE)}
        className="mt-3"
      >
        {t("templates.new")}
      </Button>
    </section>
  );
}

function TemplateSummary({ template: { name, accountId, subject, text } }: { template: Template }) {
  const t = useT();
  return (
    <div className="min-w-0 flex-1">
      <div className="flex items-center gap-2">
        <span className="truncate text-sm font-medium">{name}</span>
        <AccountChip accountId={accountId} />
        {subject && (
          <span className="truncate text-xs text-muted">{t("templates.subjectPrefix", { subject })}</span>
        )}
      </div>
      <p className="truncate text-xs text-muted">{text.replace(/\s+/g, " ").slice(0, PREVIEW_LENGTH)}</p>
    </div>
  );
}

interface TemplateFormProps {
  template: Template;
  onChange: (template: Template) => void;
  onSave: () => void;
  onCancel: () => void;
}

function TemplateForm({ template, onChange, onSave, onCancel }: TemplateFormProps) {
  const t = useT();
  const change = (patch: Partial<Template>) => onChange({ ...template, ...patch });
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        onSave();
      }}
      className="flex flex-col gap-2.5 py-3.5"
    >
      <div className="flex items-center gap-2">
        <div className="min-w-0 flex-1">
          <TextField
            autoFocus
            aria-label={t("templates.namePlaceholder")}
            placeholder={t("templates.namePlaceholder")}
            value={template.name}
            onChange={(event) => change({ name: event.target.value })}
          />
        </div>
        <AccountSelect value={template.accountId} onChange={(accountId) => change({ accountId })} />
      </div>
      <TextField
        aria-label={t("templates.subjectPlaceholder")}
        placeholder={t("templates.subjectPlaceholder")}
        value={template.subject}
        onChange={(event) => change({ subject: event.target.value })}
      />
      <TextArea
        aria-label={t("templates.bodyPlaceholder")}
        placeholder={t("templates.bodyPlaceholder")}
        className="min-h-32"
        value={template.text}
        // The formatting of a text that changed is gone; the core writes it anew from the text.
        onChange={(event) => change({ text: event.target.value, html: "" })}
      />
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the box stands inside */}
      <label className="flex items-center gap-2 self-start text-sm">
        <Checkbox
          checked={template.quick}
          label={t("templates.offerQuick")}
          onClick={() => change({ quick: !template.quick })}
        />
        {t("templates.offerQuick")}
      </label>
      <div className="flex gap-2">
        <Button type="submit" look="primary">
          {t("templates.save")}
        </Button>
        <Button onClick={onCancel}>{t("common.cancel")}</Button>
      </div>
    </form>
  );
}
