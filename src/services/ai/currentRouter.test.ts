import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { TestEngine } from "../../../test/fixtures/engine";
import { eventually } from "../../../test/fixtures/eventually";
import { aFolder, anAccount, anEnvelope } from "../../../test/fixtures/records";
import { type WebAnswer, WebService } from "../../../test/fixtures/webService";
import type { AiPreferences } from "../../common/records/settings";
import { aiFeature } from "./ai";
import { AiError } from "./aiError";
import { CurrentRouter } from "./currentRouter";
import type { LocalAiManager } from "./local/localAiManager";

let program: TestEngine;
let gateway: WebService;
let ownService: WebService;
let ownAnswer: WebAnswer;
let answering: Promise<unknown>;
let refusedToken: string | undefined;

const text = { accountId: "me", text: "Hello", mode: "formal" } as const;
const rewrite = () => program.engine.ai.rewrite(text);
const usage = () =>
  program.store
    .stmt("SELECT provider, ok, error FROM ai_usage ORDER BY rowid")
    .all()
    .map(({ provider, ok, error }) => [provider, ok, error]);
const paths = () => gateway.calls.map(({ path }) => path);

const prefer = (patch: Partial<AiPreferences>) =>
  program.engine.settings.set({ ai: { ...program.store.getSettings().ai, ...patch } });

beforeEach(async () => {
  answering = Promise.resolve();
  refusedToken = undefined;
  gateway = await new WebService(async ({ path, headers }) => {
    await answering;
    if (refusedToken && headers.authorization === refusedToken) return { status: 401, body: {} };
    const token = refusedToken ? "new" : "t";
    return { body: path === "/v1/installs" ? { token } : { text: "From the cloud", model: "g" } };
  }).start();
  ownService = await new WebService(() => ownAnswer).start();
  ownAnswer = { body: { choices: [{ message: { content: "From my own" } }] } };
  program = new TestEngine();
  program.store.upsertAccount(anAccount("me"));
});

afterEach(async () => {
  vi.restoreAllMocks();
  await program.close();
  gateway.close();
  ownService.close();
});

describe("the maker's gateway", () => {
  test("the first question waits for the registration that is under way", async () => {
    let goOn = () => {};
    answering = new Promise<void>((resolve) => {
      goOn = resolve;
    });
    prefer({ choiceMade: true, gatewayUrl: gateway.url });
    const question = rewrite();
    setTimeout(goOn, 100);
    expect(await question).toEqual({ text: "From the cloud", provider: "nuvelo", model: "g" });
    await rewrite();
    expect(paths()).toEqual(["/v1/installs", "/v1/complete", "/v1/complete"]);
    expect(gateway.calls[1]!.headers.authorization).toBe("Bearer t");
  });

  test("a token that it has forgotten is replaced with the next question", async () => {
    prefer({ gatewayUrl: gateway.url });
    await rewrite();
    refusedToken = "Bearer t";
    await expect(rewrite()).rejects.toThrow("401");
    expect(await rewrite()).toMatchObject({ text: "From the cloud" });
    expect(gateway.calls.at(-1)!.headers.authorization).toBe("Bearer new");
  });

  test("its token goes to no other address", async () => {
    prefer({ gatewayUrl: gateway.url });
    await rewrite();
    const other = await new WebService(() => ({ status: 404, body: "" })).start();
    // Not even when the address changes behind the program's back.
    const { ai } = program.store.getSettings();
    program.store.setSettings({ ai: { ...ai, gatewayUrl: other.url } });
    await expect(rewrite()).rejects.toThrow("[nuvelo-unavailable]");
    other.close();
    expect(other.calls.map(({ path, headers }) => [path, headers.authorization])).toEqual([
      ["/v1/installs", undefined],
    ]);
  });

  test("gets no automatic requests until the user has chosen where AI runs", async () => {
    const inbox = aFolder("me", "inbox");
    const envelope = anEnvelope(inbox, 1, { threadId: "thread" });
    program.store.upsertFolders([inbox]);
    program.store.upsertMessages([envelope]);
    const auth = { spf: "unknown", dkim: "unknown", dmarc: "unknown" } as const;
    program.store.setBody({ messageId: envelope.id, text: "Your results", html: null, headers: {}, auth });
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    const { ai } = program.engine;
    const summarizeUnasked = () => ai.summarize("thread", "me", { unasked: true });

    prefer({ gatewayUrl: gateway.url, priorityInbox: true });
    program.context.notifyServices("start");
    program.context.notifyServices("onNewMail", "me", program.store.getMessages([envelope.id]));
    await expect(summarizeUnasked()).rejects.toThrow("[no-provider]");
    const { pluginAi } = aiFeature(program.context);
    expect(await pluginAi.requestSummary({ pluginId: "a", text: "Mail" })).toMatchObject({ ok: false });
    expect(await ai.indexStatus()).toMatchObject({ canAnswer: true });
    await eventually(() => warn.mock.calls.some(([line]) => line.includes("without labels")));
    expect(paths()).toEqual([]);

    // A request by the user is answered, but doesn't count as the choice.
    await rewrite();
    await expect(summarizeUnasked()).rejects.toThrow("[no-provider]");
    expect(paths()).toEqual(["/v1/installs", "/v1/complete"]);

    prefer({ choiceMade: true });
    gateway.answer = () => ({ body: { text: JSON.stringify({ summary: "Short" }) } });
    expect(await summarizeUnasked()).toMatchObject({ summary: "Short" });
  });

  test("a text that was shortened for it is reported as partial", async () => {
    prefer({ gatewayUrl: gateway.url });
    const routes = new CurrentRouter(program.context, null, () => {});
    const translate = (text: string) =>
      routes.ask({ feature: "translate", input: { text, target: "English" } });
    expect(await translate("สวัสดี")).toMatchObject({ isInputTruncated: false });
    expect(await translate("สวัสดี".repeat(2000))).toMatchObject({ isInputTruncated: true });
  });

  test("receives nothing while AI is off", async () => {
    prefer({ enabled: false, gatewayUrl: gateway.url });
    program.context.notifyServices("start");
    const { ai } = program.engine;
    expect(await ai.status()).toMatchObject({ enabled: false, gatewayRegistered: false });
    expect(await ai.test()).toMatchObject({ ok: true, provider: "nuvelo" });
    expect(paths()).toEqual(["/healthz"]);
  });
});

describe("the user's own key", () => {
  const byok = (fallbackToNuvelo: boolean) => {
    const custom = { provider: "custom", model: "m", baseUrl: ownService.url, embedModel: "" } as const;
    const settings = { ...custom, fallbackToNuvelo };
    prefer({ mode: "byok", choiceMade: true, gatewayUrl: gateway.url, byok: settings });
  };

  test("the gateway steps in only if the user wants that, and then for a while", async () => {
    byok(true);
    await eventually(async () => (await program.engine.ai.status()).gatewayRegistered);
    expect(await rewrite()).toMatchObject({ provider: "custom" });
    ownAnswer = { status: 429, headers: { "retry-after": "0" }, body: { error: "slow down" } };
    expect(await rewrite()).toMatchObject({ provider: "nuvelo" });
    const asked = ownService.calls.length;
    expect(await rewrite()).toMatchObject({ provider: "nuvelo" });
    expect(ownService.calls).toHaveLength(asked);
    expect(usage()).toEqual([
      ["custom", 1, null],
      ["custom", 0, "quota"],
      ["nuvelo", 1, null],
      ["nuvelo", 1, null],
    ]);
  });

  test("a refused key isn't used until a test shows that it works", async () => {
    byok(false);
    ownAnswer = { status: 401, body: { error: "bad key" } };
    await expect(rewrite()).rejects.toThrow("AI endpoint: 401 — bad key");
    const asked = ownService.calls.length;
    await expect(rewrite()).rejects.toThrow("[byok-unavailable]");
    expect(ownService.calls).toHaveLength(asked);
    expect(await program.engine.ai.status()).toMatchObject({ reason: "byok-unhealthy" });
    ownAnswer = { body: { choices: [{ message: { content: "OK" } }] } };
    expect(await program.engine.ai.test()).toMatchObject({ ok: true, provider: "custom", error: null });
    expect(await rewrite()).toMatchObject({ text: "OK" });
    expect(paths()).toEqual([]);
  });

  test("keys are stored per service, and a blank key counts as none", async () => {
    const { ai } = program.engine;
    await ai.setKey("anthropic", " key ");
    expect(program.secrets.get("ai.key.anthropic")).toBe("key");
    expect((await ai.status()).keys).toMatchObject({ anthropic: true, openai: false });
    await ai.setKey("anthropic", "  ");
    expect((await ai.status()).keys.anthropic).toBe(false);
    expect(() => ai.setKey("nuvelo" as "custom", "x")).toThrow("Unknown provider");
    await expect(ai.listModels("anthropic")).rejects.toThrow("Anthropic API key is missing.");
  });
});

test("a request that fails locally is not sent to the gateway", async () => {
  prefer({ gatewayUrl: gateway.url });
  await rewrite();
  prefer({ mode: "local", byok: { ...program.store.getSettings().ai.byok, fallbackToNuvelo: true } });
  const complete = async () => {
    throw new AiError("unavailable", "no model");
  };
  const provider = { id: "local", model: "m", capabilities: () => ({ embed: false }), complete };
  const local = { provider: () => provider, fingerprint: () => "" } as unknown as LocalAiManager;
  const routes = new CurrentRouter(program.context, local, () => {});
  expect(routes.get()).toBe(routes.get());
  for (let i = 0; i < 2; i++) {
    await expect(routes.ask({ feature: "rewrite", input: text })).rejects.toThrow("no model");
  }
  expect(paths()).toEqual(["/v1/installs", "/v1/complete"]);
});
