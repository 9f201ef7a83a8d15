import { Cpu, Gpu, HardDrive, type LucideIcon, MemoryStick } from "lucide-react";
import type { AiRuntimeView, HardwareInfo } from "../../../../common/records/localAi";
import { formatBytes } from "../../../format/numbers";
import { type Translate, useT } from "../../../i18n/useT";

const VERDICT_TONES = { weak: "text-danger", small: "text-caution", good: "text-success" };

/** This computer's hardware, and what it can run. */
export function Hardware({ runtime, isBuiltInEngine }: { runtime: AiRuntimeView; isBuiltInEngine: boolean }) {
  const t = useT();
  const { hardware, routing } = runtime;
  const { totalRamBytes, freeDiskBytes, cpuModel, arch, cpuCores, verdict } = hardware;
  const model = routing.summary.modelId;
  const seconds = isBuiltInEngine && model ? hardware.expectedSummarySeconds[model] : undefined;
  return (
    <section className="rounded-xl bg-sunken px-4 py-3 text-sm">
      <h2 className="font-semibold">{t("aip.hw.title")}</h2>
      <dl className="my-2 grid grid-cols-2 gap-x-5 gap-y-2 @3xl:grid-cols-4">
        <Fact icon={MemoryStick} label={t("aip.hw.ram")} value={formatBytes(totalRamBytes)} />
        <Fact
          icon={HardDrive}
          label={t("aip.hw.disk")}
          value={freeDiskBytes === null ? "—" : formatBytes(freeDiskBytes)}
        />
        <Fact icon={Cpu} label={t("aip.hw.cpu")} value={`${cpuModel || arch} · ${cpuCores}`} />
        <Fact icon={Gpu} label={t("aip.hw.gpu")} value={graphics(hardware, t)} />
      </dl>
      <p className={VERDICT_TONES[verdict]}>{t(`aip.hw.${verdict}`)}</p>
      {seconds !== undefined && <p className="text-muted">{t("aip.hw.speed", { s: seconds })}</p>}
    </section>
  );
}

function graphics({ gpuName, gpuUsable }: HardwareInfo, t: Translate): string {
  if (!gpuName) return t("aip.hw.gpuNone");
  return gpuUsable ? gpuName : t("aip.hw.gpuCpuOnly", { name: gpuName });
}

function Fact({ icon: Icon, label, value }: { icon: LucideIcon; label: string; value: string }) {
  return (
    <div className="min-w-0">
      <dt className="flex items-center gap-1.5 font-medium">
        <Icon aria-hidden className="size-4 shrink-0 text-muted" />
        {label}
      </dt>
      <dd data-tip={value} className="truncate">
        {value}
      </dd>
    </div>
  );
}
