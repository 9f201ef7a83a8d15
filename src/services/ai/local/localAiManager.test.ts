import { createHash } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { buildThread } from "../../../../test/fixtures/builtThread";
import { TestEngine } from "../../../../test/fixtures/engine";
import { eventually } from "../../../../test/fixtures/eventually";
import { aFolder, anAccount, anEnvelope } from "../../../../test/fixtures/records";
import { writeChatModel } from "../../../../test/fixtures/tinyModel";
import { type WebAnswer, WebService } from "../../../../test/fixtures/webService";
import type { Handlers } from "../../../bridge/contract";
import { AI_TASKS } from "../../../common/records/ai";
import type { AiLocalSettings } from "../../../common/records/settings";
import { forkWorker } from "../../../desktop/forkWorker";
import { aiFeature } from "../ai";
import type { LlmWorkerRequest } from "./engineProtocol";
import { LocalAiManager } from "./localAiManager";
import { type LocalModelSpec, modelsFor } from "./modelCatalog";

const GPU = { name: "Card", isUsable: false };
const tiny = join(mkdtempSync(join(tmpdir(), "tiny-")), "tiny.gguf");
const inbox = aFolder("me", "inbox");

let worker: Awaited<ReturnType<typeof buildThread>>;
let catalog: LocalModelSpec[];
let program: TestEngine;
let host: WebService;
let answer: (path: string, body: unknown) => WebAnswer;
let requests: Handlers["ai"];
/** The requests sent to the engine. */
let posted: LlmWorkerRequest[];

function prefer(local: Partial<AiLocalSettings>): void {
  const { ai } = program.store.getSettings();
  program.engine.settings.set({ ai: { ...ai, mode: "local", local: { ...ai.local, ...local } } });
}

beforeAll(async () => {
  worker = await buildThread("src/services/ai/local/worker/llmWorker.ts");
  writeChatModel(tiny);
  const content = readFileSync(tiny);
  const sha256 = createHash("sha256").update(content).digest("hex");
  catalog = modelsFor("x64").map((model) => ({ ...model, sizeBytes: content.length, sha256 }));
});

afterAll(() => {
  worker.remove();
  rmSync(join(tiny, ".."), { recursive: true });
});

beforeEach(async () => {
  posted = [];
  answer = () => ({ status: 404, body: "" });
  host = await new WebService(({ path, body }) => answer(path, body)).start();
  program = new TestEngine();
  program.store.upsertAccount(anAccount("me"));
  program.store.upsertFolders([inbox]);
  const { services, requests: own } = aiFeature(
    program.context,
    (onChange) =>
      new LocalAiManager({
        root: join(program.folder, "ai"),
        settings: () => program.store.getSettings().ai.local,
        fork: () => {
          const process = forkWorker(worker.script, { name: "test engine", output: false });
          const post = (message: unknown) => {
            posted.push(message as LlmWorkerRequest);
            process.post(message);
          };
          return { ...process, pid: process.pid, post };
        },
        graphics: async () => GPU,
        modelBaseUrl: host.url,
        catalog,
        onChange,
      }),
  );
  program.context.services.push(...services);
  requests = own.ai;
  prefer({ ollamaUrl: `${host.url}/` });
});

afterEach(async () => {
  await program.close();
  host.close();
});

const serveModels = () => {
  answer = (path) => ({ status: path.includes("/resolve/main/") ? 200 : 404, body: readFileSync(tiny) });
};

async function install(kind: "fast" | "full"): Promise<void> {
  serveModels();
  requests.modelSetup(kind);
  const wanted = kind === "full" ? 3 : 2;
  await eventually(
    async () => (await requests.runtime()).models.filter(({ installed }) => installed).length === wanted,
  );
}

function addMail(uid: number, text: string): void {
  const envelope = anEnvelope(inbox, uid, { threadId: `thread ${uid}` });
  program.store.upsertMessages([envelope]);
  const auth = { spf: "unknown", dkim: "unknown", dmarc: "unknown" } as const;
  program.store.setBody({ messageId: envelope.id, text, html: null, headers: {}, auth });
}

const question = { accountId: "me", text: "Hello", mode: "formal" } as const;

describe("the built-in engine", () => {
  test("says which model is missing", async () => {
    await expect(requests.rewrite(question)).rejects.toThrow(
      "[local-no-model] The AI model for On this PC (Qwen3 4B Instruct (2507)) isn't downloaded yet.",
    );
    expect((await requests.runtime()).engine).toMatchObject({ state: "stopped", modelPath: null, pid: null });
  });

  test("answers with the installed model, and reports its activity", async () => {
    await install("fast");
    expect(await requests.test()).toMatchObject({ ok: true, provider: "local", model: "lfm2-1.2b" });
    const { routing, engine, models, downloads, hardware } = await requests.runtime();
    const route = { modelId: "lfm2-1.2b", modelName: "LFM2 1.2B", override: false };
    expect(routing).toEqual(Object.fromEntries(AI_TASKS.map((task) => [task, route])));
    expect(engine).toMatchObject({ state: "running", modelName: "LFM2 1.2B", backend: "cpu" });
    expect(models.map(({ id }) => id)).toEqual(["qwen3-4b-instruct", "lfm2-1.2b", "nomic-embed-text-v1.5"]);
    expect(downloads).toEqual({});
    expect(hardware).toMatchObject({ gpuName: "Card", gpuUsable: false });

    await requests.modelDelete("lfm2-1.2b");
    expect((await requests.runtime()).engine).toMatchObject({ state: "stopped", pid: null });
    expect(await requests.test()).toMatchObject({
      ok: false,
      error: expect.stringContaining("local-no-model"),
    });
  });

  test("drops an automatic summary for a newer one, and for any request from the user", async () => {
    await install("fast");
    const jobs = () => posted.flatMap((request) => (request.type === "complete" ? [request.id] : []));
    const aborts = () => posted.flatMap((request) => (request.type === "abort" ? [request.id] : []));
    const open = (uid: number) => {
      addMail(uid, "Long mail. ".repeat(500));
      const summary = async () => requests.summarize(`thread ${uid}`, "me", { unasked: true });
      return expect(summary()).rejects.toThrow("[superseded]");
    };
    // A paused engine finishes nothing, however slow this test is.
    await requests.test();
    const pid = (await requests.runtime()).engine.pid!;
    process.kill(pid, "SIGSTOP");
    posted = [];
    const summaries = [open(1), open(2)];
    await eventually(() => jobs().length === 1);
    summaries.push(open(3));
    await eventually(() => jobs().length === 2);
    const asked = requests.test();
    process.kill(pid, "SIGCONT");
    await Promise.all([asked, ...summaries]);
    expect(aborts()).toEqual(jobs().slice(0, 2));
    expect(jobs()).toHaveLength(3);
  });

  test("the index turns off when the search model is deleted and an outside service would take over", async () => {
    await install("fast");
    const { ai } = program.store.getSettings();
    const byok = { ...ai.byok, provider: "custom", baseUrl: host.outsideUrl, embedModel: "e" } as const;
    program.engine.settings.set({
      ai: { ...ai, mode: "byok", byok, index: { enabled: true, accounts: {} } },
    });
    expect(await requests.indexStatus()).toMatchObject({ enabled: true, embedder: "this-pc" });
    await requests.modelDelete("nomic-embed-text-v1.5");
    await requests.runSearch({ terms: "private" });
    expect(await requests.indexStatus()).toMatchObject({ enabled: false, embedder: "byok" });
    expect(host.calls.map(({ path }) => path)).not.toContain("/embeddings");
  });

  test("a long message in a language that the model hardly knows stays between its markers", async () => {
    await install("fast");
    addMail(1, "สวัสดีครับ ".repeat(3000));
    // The small model never stops on its own.
    await expect(requests.summarize("thread 1", "me")).rejects.toThrow("The AI's answer was too long");
    const last = posted.findLast((request) => request.type === "complete");
    expect(last?.question).toMatch(/<<<MAIL_DATA_BEGIN>>>.{500,}<<<MAIL_DATA_END>>>/s);
  });
});

describe("Ollama", () => {
  const completion = { choices: [{ message: { content: "From Ollama" }, finish_reason: "stop" }] };

  test("answers with the model that the user chose for the job", async () => {
    answer = (path) => {
      if (path === "/api/tags") return { body: { models: [{ name: "big:latest" }, { model: "small" }, {}] } };
      if (path === "/api/ps") return { body: { models: [{ name: "big:latest", context_length: 2048 }] } };
      return path === "/v1/chat/completions" ? { body: completion } : { status: 500, body: "" };
    };
    prefer({
      engine: "ollama",
      ollamaModel: "big",
      ollamaFeatureModels: { rewrite: " small ", summary: " " },
    });
    expect(await requests.detectOllama()).toEqual({
      running: true,
      url: host.url,
      version: null,
      models: ["big:latest", "small"],
    });
    expect(await requests.rewrite(question)).toMatchObject({
      text: "From Ollama",
      provider: "local",
      model: "small",
    });
    const { model, reasoning_effort } = host.calls.at(-1)!.body;
    expect({ model, reasoning_effort }).toEqual({ model: "small", reasoning_effort: "none" });
    const { provider, routing } = await requests.runtime();
    expect([provider, routing.summary.modelName, routing.rewrite.override]).toEqual(["ollama", "big", true]);
  });

  test("reports what is wrong with it", async () => {
    prefer({ engine: "ollama", ollamaModel: "", ollamaFeatureModels: {} });
    const asked = host.calls.length;
    await expect(requests.rewrite(question)).rejects.toThrow("[ollama-unavailable] Pick an Ollama model");
    answer = () => ({ status: 404, body: { error: 'model "big" not found' } });
    prefer({ ollamaModel: "big" });
    await expect(requests.rewrite(question)).rejects.toThrow(`Ollama doesn't have the model "big".`);
    expect(host.calls.length).toBeGreaterThan(asked);
    const message = "model requires more system memory (5.3 GiB) than is available (3.3 GiB)";
    answer = () => ({ status: 500, body: { error: { message, type: "api_error" } } });
    await expect(requests.rewrite(question)).rejects.toThrow(message);
    host.close();
    expect(await requests.detectOllama()).toMatchObject({ running: false, models: [] });
    await expect(requests.rewrite(question)).rejects.toThrow(
      `[ollama-unavailable] Ollama isn't answering at ${host.url}/. Start Ollama`,
    );
  });
});
