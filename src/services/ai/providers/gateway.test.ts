import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { type WebAnswer, WebService } from "../../../../test/fixtures/webService";
import type { AiCall } from "../prompts/features";
import { gatewayHealth, NuveloGateway, registerAiInstall } from "./gateway";
import { trimForCloud } from "./trimForCloud";

let service: WebService;
let answers: WebAnswer[];

beforeEach(async () => {
  answers = [];
  service = await new WebService(() => (answers.length > 1 ? answers.shift() : answers[0])!).start();
});
afterEach(() => service.close());

const call: AiCall = { feature: "translate", input: { text: "Hello", target: "Thai" } };
const ask = () => new NuveloGateway(`${service.url}/`, "token").completeFeature(call);
const refusal = (code: string, more = {}) => ({
  status: 429,
  body: { error: { code, message: "no" }, ...more },
});

test("gets the feature and its input, and writes the prompt itself", async () => {
  const usage = { inputTokens: 5, outputTokens: 2 };
  answers = [{ body: { text: "สวัสดี", model: "m", usage } }];
  expect(await ask()).toEqual({ text: "สวัสดี", model: "m", usage, isInputTruncated: false });
  expect(service.calls[0]).toMatchObject({
    method: "POST",
    path: "/v1/complete",
    headers: { authorization: "Bearer token" },
    body: call,
  });
});

describe("refusals", () => {
  test.each<[string, WebAnswer, number, object]>([
    [
      "this installation's limit",
      refusal("daily_limit", { retryAfter: 3600 }),
      1,
      { kind: "entitlement", message: expect.stringMatching(/^\[nuvelo-limit\] /) },
    ],
    [
      "everybody's limit",
      refusal("daily_limit", { scope: "service" }),
      1,
      { message: expect.stringMatching(/^\[nuvelo-limit-service\] /) },
    ],
    [
      "a month's limit",
      refusal("monthly_limit"),
      1,
      { message: expect.stringMatching(/^\[nuvelo-limit-month\] /) },
    ],
    [
      "too much text",
      refusal("input_too_large"),
      1,
      { kind: "invalid", message: expect.stringMatching(/^\[nuvelo-too-large\] /) },
    ],
    [
      "refused content",
      refusal("content_refused"),
      1,
      { kind: "content", message: "Kestro Vandu AI declined this request: no" },
    ],
    [
      "a page in its place",
      { status: 503, body: "<html><h1>Service unavailable</h1></html>" },
      1,
      { message: expect.stringMatching(/^\[nuvelo-unavailable\] /) },
    ],
    [
      "a page that says it is fine",
      { body: "<html>Welcome</html>" },
      1,
      { message: expect.stringMatching(/^\[nuvelo-unavailable\] /) },
    ],
    [
      "no model behind it",
      { status: 500, body: { error: "No upstream configured" } },
      1,
      { message: expect.stringMatching(/^\[nuvelo-unavailable\] /) },
    ],
    [
      "an accident",
      { status: 500, body: "internal" },
      2,
      { kind: "unavailable", message: "Kestro Vandu AI: 500 internal" },
    ],
    ["null", { status: 400, body: "null" }, 1, { kind: "invalid", message: "Kestro Vandu AI: 400 error" }],
  ])("%s", async (_, answer, tries, error) => {
    answers = [answer];
    await expect(ask()).rejects.toMatchObject(error);
    expect(service.calls).toHaveLength(tries);
  });

  test("a busy gateway gets a second try, but not after a whole minute", async () => {
    answers = [refusal("rate_limited", { retryAfter: 60 })];
    const startedAt = performance.now();
    await expect(ask()).rejects.toMatchObject({ message: expect.stringMatching(/^\[nuvelo-busy\] /) });
    expect(service.calls).toHaveLength(2);
    expect(performance.now() - startedAt).toBeGreaterThan(2990);
  });

  test("nothing is listening at the address", async () => {
    service.close();
    const unavailable = { kind: "unavailable", message: expect.stringMatching(/^\[nuvelo-unavailable\] /) };
    await expect(ask()).rejects.toMatchObject(unavailable);
    await expect(registerAiInstall(service.url, "id")).rejects.toMatchObject(unavailable);
    expect(await gatewayHealth(service.url)).toMatchObject({ reachable: false, configured: false });
  });
});

test("a text that the answer will replace is never sent in part", async () => {
  const input = { text: "ก".repeat(12_000), target: "Thai" };
  const call = { feature: "translate", input, refuseIfTooLong: true } as const;
  const asking = new NuveloGateway(service.url, "token").completeFeature(call);
  await expect(asking).rejects.toThrow("[nuvelo-too-large]");
  expect(service.calls).toEqual([]);
});

test("registering: a web page gives out no token", async () => {
  answers = [{ body: { token: "t" } }, { body: "<html></html>" }];
  expect(await registerAiInstall(service.url, "id")).toBe("t");
  expect(service.calls[0]).toMatchObject({ path: "/v1/installs", body: { installId: "id" } });
  await expect(registerAiInstall(service.url, "id")).rejects.toThrow("[nuvelo-unavailable]");
});

test.each<[unknown, object]>([
  [
    { ok: true, provider: "p", model: "m", dailyCap: 50, limited: ["a", { model: "b" }, 3] },
    { configured: true, provider: "p", model: "m", cheapModel: null, dailyCap: 50, limited: ["a", "b", "3"] },
  ],
  [
    { ok: false, upstream: "u" },
    { reachable: true, configured: false, provider: "u", limited: [] },
  ],
  [{ configured: true, note: "embeddings not configured" }, { configured: true }],
  [{ note: "upstream not-configured" }, { reachable: true, configured: false }],
  ["null", { reachable: false }],
])("its health: %j", async (body, health) => {
  answers = [{ body }];
  expect(await gatewayHealth(service.url)).toMatchObject(health);
});

test("long texts are shortened to roughly the gateway's limit", () => {
  const [long, short] = ["x".repeat(10_000), "y".repeat(150)];
  const input = {
    a: long,
    b: long,
    c: long,
    d: long,
    e: long,
    f: long,
    g: long,
    h: long,
    short,
    n: 5,
    none: null,
  };
  const trimmed = trimForCloud(input);
  expect(trimmed).toMatchObject({ short, n: 5, none: null });
  expect(trimmed.a).toMatch(/^x{2000,2300}…$/);
  expect(trimForCloud({ short })).toEqual({ short });
});
