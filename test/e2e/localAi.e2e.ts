import { createHash, randomBytes } from "node:crypto";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, beforeAll, expect, test } from "vitest";
import { modelsFor } from "../../src/services/ai/local/modelCatalog";
import { eventually } from "../fixtures/eventually";
import { listen } from "../fixtures/loopback";
import { writeChatModel } from "../fixtures/tinyModel";
import { accountOn } from "../runProgram";
import { mailServers } from "../servers/mailServers";
import { button, program, startProgram, userData } from "./program";

/** Local AI, from downloading its model to stopping the process that runs it. */

const small = modelsFor("x64").find(({ small }) => small)!;
const models = join(userData, "ai", "models");
let content: Buffer;
let host: Server;
let isSlow = true;
/** The starting byte of each request for the model. */
const asked: number[] = [];

beforeAll(async () => {
  const file = join(userData, "tiny.gguf");
  writeChatModel(file);
  // Extra bytes after the model in its file are ignored.
  content = Buffer.concat([readFileSync(file), randomBytes(10_000_000)]);
  const sha256 = createHash("sha256").update(content).digest("hex");
  const catalog = modelsFor("x64").map((model) =>
    model.id === small.id ? { ...model, sizeBytes: content.length, sha256 } : model,
  );
  const catalogFile = join(userData, "catalog.json");
  writeFileSync(catalogFile, JSON.stringify(catalog));

  host = createServer(async ({ url, headers }, response) => {
    if (!url?.includes(small.file)) return void response.writeHead(404).end();
    const from = Number(/\d+/.exec(headers.range ?? "")?.[0] ?? 0);
    asked.push(from);
    response.writeHead(from ? 206 : 200);
    for (let at = from; at < content.length && !response.destroyed; at += 100_000) {
      response.write(content.subarray(at, at + 100_000));
      // Slow enough that the download can't finish before it is paused.
      if (isSlow) await sleep(at < content.length / 2 ? 50 : 2000);
    }
    response.end();
  });
  process.env.NUVELOMAIL_AI_DIR = join(userData, "ai");
  process.env.NUVELOMAIL_AI_MODEL_BASE = `http://127.0.0.1:${await listen(host)}`;
  process.env.NUVELOMAIL_TEST_AI_CATALOG = catalogFile;
  await startProgram();
  const servers = mailServers();
  await program.ask("accounts", "add", accountOn(servers, servers.addUser(), "Ann Lee"));
  // A start without an account has opened the wizard, which is not needed now.
  await program.page.reload();
});
afterAll(() => {
  host?.closeAllConnections();
  host?.close();
});

async function choose(mode: "local" | "nuvelo"): Promise<void> {
  const { ai } = await program.ask("settings", "get");
  await program.ask("settings", "set", { ai: { ...ai, mode } });
}

const isAlive = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

const engine = async () => (await program.ask("ai", "runtime")).engine;
const connected = () => program.page.getByText(/^Connected · lfm2-1\.2b/).waitFor({ timeout: 120_000 });

test("a paused model download resumes after a restart, and the model answers", async () => {
  const { page } = program;
  await button("AI").click();
  await page.getByRole("article", { name: "On this PC" }).getByRole("button", { name: "Use this" }).click();
  await button(`Download: ${small.name}`).press("Enter");
  await page.getByText(/ MB · .+\/s · .+ left$/).waitFor();
  // The same button still has the focus.
  await page.keyboard.press("Enter");
  await page.getByText(/^Paused at/).waitFor();
  await program.stop();
  isSlow = false;
  await startProgram();
  await button("AI").click();
  await button(`Resume: ${small.name}`).click();
  await program.page.getByRole("article", { name: small.name }).getByText("Downloaded").waitFor();
  expect(asked).toEqual([0, expect.any(Number)]);
  expect(asked[1]).toBeGreaterThan(0);
  expect(readdirSync(models)).toEqual([small.file]);
  expect(readFileSync(join(models, small.file)).equals(content)).toBe(true);
  await button("Test").click();
  await connected();
});

test("its process exits when the user stops it, and restarts with the next question", async () => {
  const { pid } = await engine();
  await button("Stop engine").click();
  await program.page.getByText("Stopped (starts with the next AI request)").waitFor();
  await eventually(() => !isAlive(pid!));
  await button("Test").click();
  await connected();
  expect((await engine()).pid).not.toBe(pid);
});

test("its process exits when another provider is chosen, and with the program", async () => {
  const first = (await engine()).pid!;
  await choose("nuvelo");
  await eventually(() => !isAlive(first));
  await choose("local");
  expect(await program.ask("ai", "test")).toMatchObject({ ok: true });
  const second = (await engine()).pid!;
  program.core.kill("SIGKILL");
  await eventually(() => !isAlive(second));
});
