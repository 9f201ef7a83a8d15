import { Check, X } from "lucide-react";
import { useMemo } from "react";
import { useT } from "../../i18n/useT";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { AiBadge } from "../shared/AiMarks";
import { type DiffSpan, wordDiff } from "./wordDiff";

interface AiPreviewProps {
  title: string;
  /** The user's own text. If it is given, the dialog shows what would change. */
  original?: string;
  result: string;
  footnote: string;
  onAccept: () => void;
  onDiscard: () => void;
}

/** Previews generated text before it is inserted into a letter. */
export function AiPreviewDialog({ title, original, result, footnote, onAccept, onDiscard }: AiPreviewProps) {
  const t = useT();
  const spans = useMemo(
    () => (original === undefined ? null : wordDiff(original, result)),
    [original, result],
  );
  return (
    <Dialog
      width="max-w-2xl"
      title={
        <span className="flex items-center gap-2">
          <AiBadge />
          {title}
        </span>
      }
      onClose={onDiscard}
      footer={
        <>
          <p className="mr-auto min-w-0 flex-1 basis-64 self-center text-xs text-pretty text-muted">
            {footnote}
          </p>
          <Button icon={X} onClick={onDiscard}>
            {t("ai.discard")}
          </Button>
          <Button variant="primary" icon={Check} onClick={onAccept}>
            {t("ai.accept")}
          </Button>
        </>
      }
    >
      <p dir="auto" className="selectable wrap-anywhere whitespace-pre-wrap">
        {spans ? spans.map(asChange) : result}
      </p>
    </Dialog>
  );
}

function asChange({ kind, text }: DiffSpan, position: number) {
  if (kind === "same") return text;
  if (kind === "del") {
    return (
      <del key={position} className="mr-0.5 rounded-xs bg-danger-soft text-danger">
        {text}
      </del>
    );
  }
  return (
    <ins key={position} className="rounded-xs bg-success-soft text-success no-underline">
      {text}
    </ins>
  );
}
