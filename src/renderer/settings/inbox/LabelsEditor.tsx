import { Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { LABEL_COLORS, LABEL_NAME_MAX } from "../../../common/labels";
import type { Label, LabelPatch } from "../../../common/records/labels";
import { formatNumber } from "../../format/numbers";
import { useT } from "../../i18n/useT";
import { explainError } from "../../store/explainError";
import { useStore } from "../../store/store";
import { showFailure } from "../../toasts/showFailure";
import { Button } from "../../ui/Button";
import { ConfirmDialog } from "../../ui/ConfirmDialog";
import { Form } from "../../ui/Form";
import { IconButton } from "../../ui/IconButton";
import { isEnter } from "../../ui/isEnter";
import { PanelButton } from "../../ui/PanelButton";
import { Popover } from "../../ui/Popover";
import { TextField } from "../../ui/TextField";
import { ColorSwatches } from "../ColorSwatches";
import { SettingGroup } from "../SettingRow";

export function LabelsEditor() {
  const t = useT();
  const labels = useStore((state) => state.labels);
  const [labelToDelete, setLabelToDelete] = useState<Label | null>(null);
  return (
    <SettingGroup anchor="labels">
      {labels.length === 0 && <p className="py-3 text-sm text-muted">{t("inbox.noLabels")}</p>}
      {labels.map((label) => (
        <LabelRow key={label.id} label={label} onDelete={() => setLabelToDelete(label)} />
      ))}
      <NewLabel />
      {labelToDelete && (
        <ConfirmDialog
          title={t("inbox.deleteLabelConfirm", { name: labelToDelete.name })}
          confirmLabel={t("common.delete")}
          onClose={() => setLabelToDelete(null)}
          onConfirm={() => void mail.labels.delete(labelToDelete.id).catch(showFailure)}
        />
      )}
    </SettingGroup>
  );
}

/** Shows a label's colour and offers the others. */
function ColorButton({ value, onChange }: { value: string; onChange: (color: string) => void }) {
  const t = useT();
  return (
    <PanelButton
      opens="dialog"
      button={(props) => (
        <button
          type="button"
          aria-label={t("inbox.color")}
          className="size-5 shrink-0 rounded-full"
          style={{ background: value }}
          {...props}
        />
      )}
    >
      {(anchor, close) => (
        <Popover anchor={anchor} onClose={close} label={t("inbox.color")} className="max-w-80 p-1">
          <ColorSwatches
            colors={LABEL_COLORS}
            value={value}
            label={t("inbox.color")}
            nameOf={(n) => t("inbox.colorChoice", { n })}
            closesOnChoice
            onChange={(color) => {
              close();
              onChange(color);
            }}
          />
        </Popover>
      )}
    </PanelButton>
  );
}

function LabelRow({ label, onDelete }: { label: Label; onDelete: () => void }) {
  const t = useT();
  const [name, setName] = useState(label.name);
  const count = label.count ?? 0;
  const update = (patch: LabelPatch) =>
    mail.labels.update(label.id, patch).catch((error: unknown) => {
      showFailure(error);
      return label;
    });
  const rename = async () => setName((await update({ name })).name);
  return (
    <fieldset aria-label={label.name} className="flex min-w-0 items-center gap-3 py-2">
      <ColorButton value={label.color} onChange={(color) => void update({ color })} />
      <input
        value={name}
        maxLength={LABEL_NAME_MAX}
        aria-label={t("inbox.labelName")}
        onChange={(event) => setName(event.target.value)}
        onBlur={() => name.trim() !== label.name && void rename()}
        onKeyDown={(event) => isEnter(event) && event.currentTarget.blur()}
        className="h-8 min-w-0 flex-1 rounded-md bg-transparent px-2 text-sm hover:bg-hover focus:bg-hover"
      />
      <span className="text-xs text-muted tabular-nums">
        {count === 1 ? t("inbox.labelCountOne") : t("inbox.labelCount", { n: formatNumber(count) })}
      </span>
      <IconButton icon={Trash2} label={t("inbox.deleteLabel", { name: label.name })} onClick={onDelete} />
    </fieldset>
  );
}

function NewLabel() {
  const t = useT();
  const [name, setName] = useState("");
  const [color, setColor] = useState<string>(LABEL_COLORS[0]);
  const [error, setError] = useState<string | null>(null);
  const create = () =>
    mail.labels.create(name, color).then(
      () => setName(""),
      (reason: unknown) => setError(explainError(reason)),
    );
  return (
    <Form onSubmit={create} className="flex items-start gap-3 py-3">
      <span className="grid h-9 place-items-center">
        <ColorButton value={color} onChange={setColor} />
      </span>
      <TextField
        value={name}
        maxLength={LABEL_NAME_MAX}
        placeholder={t("inbox.labelName")}
        error={error}
        onChange={(event) => {
          setName(event.target.value);
          setError(null);
        }}
      />
      <Button type="submit" icon={Plus} className="h-9">
        {t("inbox.createLabel")}
      </Button>
    </Form>
  );
}
