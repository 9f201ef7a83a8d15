import { Eye } from "lucide-react";
import { useRef, useState } from "react";
import type { DraftTracking } from "../../../common/records/drafts";
import { useT } from "../../i18n/useT";
import { useTrackingReady } from "../../tracking/useTrackingReady";
import { classes } from "../../ui/classes";
import { Popover } from "../../ui/Popover";

const CHOICES = [
  ["pixel", "compose.trackOpened", "compose.trackPixelTitle"],
  ["links", "compose.trackClicked", "compose.trackLinksTitle"],
  ["mdn", "compose.trackReceipt", "compose.trackMdnTitle"],
] as const;

interface TrackingMenuProps {
  tracking: DraftTracking;
  /** False if tracking is off for the account, whatever the letter asks for. */
  allowed: boolean;
  onChange: (key: keyof DraftTracking, on: boolean) => void;
}

export function TrackingMenu({ tracking, allowed, onChange }: TrackingMenuProps) {
  const t = useT();
  const button = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  const isReady = useTrackingReady();
  const isWanted = allowed && CHOICES.some(([key]) => tracking[key]);
  const on = isWanted && isReady;
  const stateLabel = t(
    on ? "compose.trackingOn" : isWanted ? "compose.trackingUnavailable" : "compose.trackingOff",
  );
  return (
    <>
      <button
        ref={button}
        type="button"
        aria-label={stateLabel}
        data-tip={stateLabel}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="inline-flex h-7 shrink-0 items-center gap-1.5 rounded-md px-2 text-xs text-muted hover:bg-hover hover:text-ink"
      >
        <Eye aria-hidden className={classes("size-4", on && "text-[var(--track-opened)]")} />
        {t("tracking.title")}
      </button>
      {open && button.current && (
        <Popover
          anchor={button.current}
          align="end"
          label={t("tracking.title")}
          onClose={() => setOpen(false)}
        >
          <fieldset
            aria-label={t("tracking.title")}
            disabled={!allowed}
            className="flex flex-col p-1.5 text-sm"
          >
            {CHOICES.map(([key, label, tip]) => (
              <label
                key={key}
                data-tip={t(tip)}
                className="flex items-center gap-2.5 rounded-md px-2 py-1.5 hover:bg-hover"
              >
                <input
                  type="checkbox"
                  checked={allowed && tracking[key]}
                  onChange={(event) => onChange(key, event.target.checked)}
                />
                {t(label)}
              </label>
            ))}
            {!(allowed && isReady) && (
              <p className="max-w-60 px-2 py-1.5 text-xs text-muted">
                {t(allowed ? "tracking.unreachable" : "compose.trackingNotAllowed")}
              </p>
            )}
          </fieldset>
        </Popover>
      )}
    </>
  );
}
