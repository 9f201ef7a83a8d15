import { Eye } from "lucide-react";
import type { DraftTracking } from "../../../common/records/drafts";
import { useT } from "../../i18n/useT";
import { useTrackingReady } from "../../tracking/useTrackingReady";
import { classes } from "../../ui/classes";
import { Pop } from "../toolbar/Pop";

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
  const isReady = useTrackingReady();
  const isWanted = allowed && CHOICES.some(([key]) => tracking[key]);
  const on = isWanted && isReady;
  const trigger = (
    <span className="flex items-center gap-1.5 px-1">
      <Eye aria-hidden className={classes("size-4", on && "text-[var(--track-opened)]")} />
      {t("tracking.title")}
    </span>
  );
  return (
    <Pop
      label={t(on ? "compose.trackingOn" : isWanted ? "compose.trackingUnavailable" : "compose.trackingOff")}
      trigger={trigger}
      align="end"
      role="dialog"
    >
      {() => (
        <fieldset aria-label={t("tracking.title")} disabled={!allowed} className="flex flex-col text-sm">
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
      )}
    </Pop>
  );
}
