import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { forkWorker } from "../../src/desktop/forkWorker";
import { LocalEngine } from "../../src/services/ai/local/localEngine";
import { modelsFor } from "../../src/services/ai/local/modelCatalog";
import { ModelDownloader } from "../../src/services/ai/local/modelDownloader";
import { writeChatModel } from "../../test/fixtures/tinyModel";
import { watched } from "./watched";

/** Measures the program's overhead around a model: with so small a model, that is nearly all of the time. */
export async function measureLocalModels() {
  const folder = mkdtempSync(join(tmpdir(), "models-"));
  const modelPath = join(folder, "tiny.gguf");
  writeChatModel(modelPath);
  const script = join(process.cwd(), "dist", "core", "llmWorker.mjs");
  const engine = new LocalEngine({
    fork: () => forkWorker(script, { name: "bench engine", output: false }),
    idleMinutes: () => 0,
    onChange() {},
  });
  const load = { modelPath, gpu: "cpu", contextMax: 8192, chatModelsMax: 1 } as const;
  const answer = () => engine.complete(load, { question: "Hello", maxTokens: 1 });
  try {
    const first = await watched(async () => void (await answer()));
    const next = await watched(async () => void (await answer()));
    const checking = await watched(() => checkModel(folder));
    return {
      "first answer of the local engine, ms": Math.round(first.seconds * 1000),
      "next answer of the local engine, ms": Math.round(next.seconds * 1000),
      "longest stall while a 2.5 GB model is checked, ms": checking.stall,
      "seconds to check it": Math.round(checking.seconds * 10) / 10,
    };
  } finally {
    engine.stop();
    rmSync(folder, { recursive: true });
  }
}

/** Verifies a download that is complete on disk but has the wrong checksum. */
async function checkModel(dir: string): Promise<void> {
  const model = modelsFor("x64")[0]!;
  const part = join(dir, `${model.file}.part`);
  mkdirSync(dir, { recursive: true });
  writeFileSync(part, "");
  truncateSync(part, model.sizeBytes);
  const downloader = new ModelDownloader({ dir, baseUrl: "", onChange() {} });
  await downloader.start(model);
  if (downloader.state(model)?.error !== "checksum") throw new Error("The model was not checked");
}
