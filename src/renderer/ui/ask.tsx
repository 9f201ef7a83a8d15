import { type ReactNode, useState } from "react";
import { createRoot } from "react-dom/client";
import { useT } from "../i18n/useT";
import { Button } from "./Button";
import { ConfirmDialog, type ConfirmDialogProps } from "./ConfirmDialog";
import { Dialog } from "./Dialog";
import { Form } from "./Form";
import { TextField } from "./TextField";

/** Shows a dialog from anywhere, even outside components, and waits for its answer. */
export function askInDialog<Answer>(dialog: (answer: (value: Answer) => void) => ReactNode): Promise<Answer> {
  const holder = document.body.appendChild(document.createElement("div"));
  const root = createRoot(holder);
  return new Promise((resolve) => {
    const answer = (value: Answer) => {
      resolve(value);
      root.unmount();
      holder.remove();
    };
    root.render(dialog(answer));
  });
}

type Options = Pick<ConfirmDialogProps, "harmless" | "cancelLabel" | "alert" | "children">;

/** Asks for a yes or no. `harmless`: the action loses nothing, so its button isn't styled as a warning. */
export function askConfirm(title: string, action: string, options: Options = {}): Promise<boolean> {
  return askInDialog((answer) => (
    <ConfirmDialog
      title={title}
      confirmLabel={action}
      {...options}
      onConfirm={() => answer(true)}
      // The dialog closes before it confirms.
      onClose={() => queueMicrotask(() => answer(false))}
    />
  ));
}

/** One line of text, exactly as typed; null when it was cancelled. */
export function askText(label: string, initial = ""): Promise<string | null> {
  return askInDialog((answer) => <TextPrompt label={label} initial={initial} onDone={answer} />);
}

interface TextPromptProps {
  label: string;
  initial: string;
  onDone: (text: string | null) => void;
}

function TextPrompt({ label, initial, onDone }: TextPromptProps) {
  const t = useT();
  const [text, setText] = useState(initial);
  return (
    <Dialog
      title={label}
      // Covers the dialog that it was opened from, if any.
      layer="dialog"
      width="max-w-sm"
      onClose={() => onDone(null)}
      footer={
        <>
          <Button onClick={() => onDone(null)}>{t("common.cancel")}</Button>
          <Button variant="primary" onClick={() => onDone(text)}>
            {t("common.ok")}
          </Button>
        </>
      }
    >
      <Form onSubmit={() => onDone(text)}>
        <TextField
          value={text}
          onChange={(event) => setText(event.target.value)}
          onFocus={(event) => event.target.select()}
          aria-label={label}
          data-autofocus
        />
      </Form>
    </Dialog>
  );
}
