import type { HardwareInfo } from "../../../common/records/localAi";
import type { AiPreferences } from "../../../common/records/settings";
import { formatBytes } from "../../format/numbers";
import { useT } from "../../i18n/useT";
import { Button } from "../../ui/Button";

const SUGGESTIONS = {
  good: "aip.firstRun.suggestLocal",
  small: "aip.firstRun.suggestSmall",
  weak: "aip.firstRun.suggestCloud",
} as const;

interface FirstRunProps {
  hardware: HardwareInfo | null;
  onChoose: (mode: AiPreferences["mode"]) => void;
}

/** Shown until the user has made a first choice. */
export function FirstAiChoice({ hardware, onChoose }: FirstRunProps) {
  const t = useT();
  return (
    <section className="rounded-xl bg-accent-soft px-4 py-3 text-sm">
      <h2 className="font-semibold">{t("aip.firstRun.title")}</h2>
      <p className="text-pretty">{t("aip.firstRun.body")}</p>
      {/* Its space is reserved, so that the options below don't move when the text arrives. */}
      <p className="mt-1 min-h-5 text-pretty">
        {hardware && t(SUGGESTIONS[hardware.verdict], { ram: formatBytes(hardware.totalRamBytes) })}
      </p>
      <div className="mt-2.5 flex flex-wrap gap-2">
        <Button onClick={() => onChoose("nuvelo")}>{t("aip.firstRun.keepCloud")}</Button>
        {hardware && hardware.verdict !== "weak" && (
          <Button onClick={() => onChoose("local")}>{t("aip.firstRun.useLocal")}</Button>
        )}
      </div>
    </section>
  );
}
