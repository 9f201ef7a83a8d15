import { lazy, Suspense } from "react";
import type { Template } from "../../../common/records/templates";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { Button } from "../../ui/Button";
import { Checkbox } from "../../ui/Checkbox";
import { Form } from "../../ui/Form";
import { ignoreEscape } from "../../ui/onEscape";
import { TextField } from "../../ui/TextField";
import { AccountSelect } from "../AccountSelect";
import type { OrderedList } from "../useOrderedList";

/** The editor is large, and the other settings don't need it. */
const TemplateBody = lazy(async () => ({ default: (await import("./TemplateBody")).TemplateBody }));

/** The form for the template that is being edited. */
export function TemplateForm({ templates }: { templates: OrderedList<Template> }) {
  const t = useT();
  const template = templates.edited!;
  const change = (patch: Partial<Template>) => templates.edit({ ...template, ...patch });
  const save = async () => {
    const { showToast } = useStore.getState();
    if (!template.name.trim()) showToast(t("templates.needName"));
    else if (!template.text.trim() && !template.html.trim()) showToast(t("templates.emptyBody"));
    else await templates.save(template);
  };
  return (
    <Form
      onSubmit={save}
      // The form may hold a lot of typing, so only its own button discards it.
      onKeyDown={ignoreEscape}
      className="flex flex-col gap-2.5 py-3.5"
    >
      <div className="flex items-center gap-2">
        <TextField
          // Not when the user comes back to a half-written one.
          autoFocus={!template.name}
          placeholder={t("templates.namePlaceholder")}
          value={template.name}
          onChange={(event) => change({ name: event.target.value })}
        />
        <AccountSelect value={template.accountId} onChange={(accountId) => change({ accountId })} />
      </div>
      <TextField
        placeholder={t("templates.subjectPlaceholder")}
        value={template.subject}
        onChange={(event) => change({ subject: event.target.value })}
      />
      <Suspense>
        <TemplateBody html={template.html} onChange={change} />
      </Suspense>
      {/* A quick template gets a button in the reader, which opens a reply with its text. */}
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is inside the label */}
      <label className="flex items-center gap-2 self-start text-sm">
        <Checkbox
          checked={template.quick}
          label={t("templates.offerQuick")}
          onClick={() => change({ quick: !template.quick })}
        />
        {t("templates.offerQuick")}
      </label>
      <div className="flex gap-2">
        <Button type="submit" variant="primary">
          {t("templates.save")}
        </Button>
        <Button onClick={() => templates.edit(null)}>{t("common.cancel")}</Button>
      </div>
    </Form>
  );
}
