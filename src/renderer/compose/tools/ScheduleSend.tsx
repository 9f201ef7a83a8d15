import { Clock, X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useT } from "../../i18n/useT";
import { IconButton } from "../../ui/IconButton";

interface ScheduleSendProps {
  /** Local date and time as its field writes them; empty for none. */
  value: string;
  onChange: (value: string) => void;
}

export function ScheduleSend({ value, onChange }: ScheduleSendProps) {
  const t = useT();
  const [opened, setOpened] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const open = opened || value !== "";
  const before = useRef(open);

  useEffect(() => {
    if (open === before.current) return;
    (open ? field : button).current?.focus();
    before.current = open;
  }, [open]);

  const cancel = () => {
    onChange("");
    setOpened(false);
  };
  if (!open) {
    return (
      <button
        ref={button}
        type="button"
        onClick={() => setOpened(true)}
        className="inline-flex h-8 shrink-0 items-center gap-1.5 rounded-md px-2.5 text-sm text-muted hover:bg-hover hover:text-ink"
      >
        <Clock aria-hidden className="size-4" />
        {t("compose.scheduleSend")}
      </button>
    );
  }
  return (
    <span className="inline-flex items-center gap-1.5 text-sm">
      <Clock aria-hidden className="size-4 text-accent" />
      <input
        ref={field}
        type="datetime-local"
        aria-label={t("compose.scheduleAt")}
        data-tip={t("compose.scheduleSend")}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => event.key === "Escape" && cancel()}
        className="h-8 rounded-md border border-line-strong bg-raised px-2"
      />
      <IconButton icon={X} size="sm" label={t("compose.scheduleCancel")} onClick={cancel} />
    </span>
  );
}
