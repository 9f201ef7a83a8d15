import { existsSync } from "node:fs";
import { cpus, freemem, totalmem } from "node:os";
import { join } from "node:path";
import type { HardwareInfo } from "../../../common/records/localAi";
import type { GraphicsCard } from "../../../desktop/desktop";
import type { LocalModelSpec } from "./modelCatalog";

/** Detects how well this computer can run models. */

const GIB = 2 ** 30;
const QUALCOMM = 0x5143;
/** Graphics cards whose drivers produce wrong results. */
const UNFIT_NAMES = /adreno|qualcomm/i;
const NO_REAL_CARD = /microsoft basic|remote display|virtual/i;

/** A typical summary: the tokens of its prompt and its answer, and the fixed overhead. */
const QUESTION_TOKENS = 1200;
const ANSWER_TOKENS = 150;
const FIXED_SECONDS = 2;

export interface Graphics {
  name: string | null;
  isUsable: boolean;
}

/** The engine needs a separately installed build to use a graphics card. */
export function hasGraphicsBuild(modulesDir: string): boolean {
  const { platform, arch } = process;
  const build = `${platform === "win32" ? "win" : platform}-${arch}`;
  return existsSync(join(modulesDir, "@node-llama-cpp", `${build}-vulkan`));
}

function isCardUsable({ name, vendorId }: GraphicsCard): boolean {
  if (!name && vendorId === null) return false;
  return vendorId !== QUALCOMM && !UNFIT_NAMES.test(name) && !NO_REAL_CARD.test(name);
}

export const graphicsOf = (card: GraphicsCard | null, hasBuild: boolean): Graphics => ({
  name: card?.name || null,
  isUsable: hasBuild && card !== null && isCardUsable(card),
});

/** "small" means that only the smaller models run well. */
export function verdictFor(ramBytes: number): HardwareInfo["verdict"] {
  if (ramBytes < 7.5 * GIB) return "weak";
  return ramBytes < 11.5 * GIB ? "small" : "good";
}

/** How many chat models fit into memory at once. */
export const maxChatModels = (ramBytes: number) => (ramBytes >= 15.5 * GIB ? 2 : 1);

/** Each output token needs one pass through the whole model, so memory bandwidth sets the speed. */
export function expectedSeconds(modelBytes: number, processors: number, isGpuUsable: boolean): number {
  const gibPerSecond = isGpuUsable ? 60 : processors >= 8 ? 25 : processors >= 4 ? 14 : 8;
  const outputTokensPerSecond = Math.max(1, (gibPerSecond * GIB) / modelBytes);
  const promptTokensPerSecond = outputTokensPerSecond * (isGpuUsable ? 40 : 10);
  return Math.max(
    2,
    Math.round(
      QUESTION_TOKENS / promptTokensPerSecond + ANSWER_TOKENS / outputTokensPerSecond + FIXED_SECONDS,
    ),
  );
}

export function describeHardware(
  graphics: Graphics,
  freeDiskBytes: number | null,
  chatModels: readonly LocalModelSpec[],
): HardwareInfo {
  const processors = cpus();
  const seconds = ({ id, sizeBytes }: LocalModelSpec) => [
    id,
    expectedSeconds(sizeBytes, processors.length, graphics.isUsable),
  ];
  return {
    totalRamBytes: totalmem(),
    freeRamBytes: freemem(),
    freeDiskBytes,
    cpuModel: processors[0]?.model.trim() ?? "",
    cpuCores: processors.length,
    arch: process.arch,
    gpuName: graphics.name,
    gpuUsable: graphics.isUsable,
    verdict: verdictFor(totalmem()),
    expectedSummarySeconds: Object.fromEntries(chatModels.map(seconds)),
  };
}
