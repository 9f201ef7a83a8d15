import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { aMailStore } from "../../../test/fixtures/mailStore";
import { aTrackedMessage } from "../../../test/fixtures/records";
import { type WebAnswer, type WebCall, WebService } from "../../../test/fixtures/webService";
import type { MailDb } from "../../core/mailDb";
import { backoffMs, queueTokens, TokenRegistrar } from "./tokenRegistrar";
import { type PollerEvents, TrackingPoller } from "./trackingPoller";
import { TrackingService } from "./trackingService";

let server: WebService;
let calls: WebCall[];
let answer: WebAnswer;
let store: MailDb;
let service: TrackingService;

beforeEach(async () => {
  answer = {};
  server = await new WebService(() => answer).start();
  calls = server.calls;
  service = new TrackingService(`${server.url}/`, "key");
  store = aMailStore().db;
});

afterEach(() => {
  server.close();
  store.close();
  vi.useRealTimers();
});

const tokens = (count: number) =>
  Array.from({ length: count }, (_, at) => ({ token: `t${at}`, sentAt: new Date().toISOString() }));

describe("registering tokens", () => {
  it("sends batches, and resumes where it stopped after a failure", async () => {
    queueTokens(store, tokens(1234));
    queueTokens(store, tokens(3));
    const registrar = new TokenRegistrar(store, service, "1.0");
    expect(await registrar.run()).toBe(true);
    expect(calls.map(({ body }) => body.tokens.length)).toEqual([500, 500, 234]);
    expect(calls[0]!.headers.authorization).toBe("Bearer key");

    answer.status = 503;
    expect(await registrar.add([{ token: "new", sentAt: "2026-01-01" }])).toBe(false);
    answer.status = 200;
    expect(await registrar.run()).toBe(false);
    expect(await registrar.add([{ token: "newer", sentAt: "2026-01-01" }])).toBe(true);
    expect(calls.at(-1)!.body.tokens).toMatchObject([{ token: "new" }, { token: "newer" }]);
  });

  it("waits longer after each failure", () => {
    expect([0, 1, 2, 8, 9, 20].map(backoffMs)).toEqual([0, 5000, 10_000, 640_000, 900_000, 900_000]);
  });
});

describe("polling", () => {
  const sendTracked = () => store.tracking.create(aTrackedMessage("tok"));

  const load = (id: string, seconds: number) => ({
    id,
    token: "tok",
    kind: "pixel",
    at: `2026-01-01T10:00:${seconds}.000Z`,
    seconds_since_delivery: seconds,
  });

  it("reports each event once, and asks only for new ones", async () => {
    const events: PollerEvents = {
      beforePoll: vi.fn(async () => {}),
      onAppVersions: vi.fn(),
      onEvent: vi.fn(),
    };
    const poller = new TrackingPoller(store, service, 5000, events);
    await poller.poll();
    expect(calls).toEqual([]);

    sendTracked();
    answer = {
      headers: { "x-zm47-latest-version": " 2.0 " },
      body: {
        events: [load("a", 30), load("b", 31), load("b", 31), { ...load("c", 5), token: "?" }],
        cursor: "c1",
      },
    };
    await poller.poll();
    const told = vi.mocked(events.onEvent).mock.calls;
    expect(told.map(([, recipient, changed]) => [recipient.status, changed])).toEqual([
      ["possibly_auto", true],
      ["opened", true],
    ]);
    expect(events.onAppVersions).toHaveBeenCalledWith({ version: "2.0" });

    answer.body = { events: [load("a", 30)] };
    await new TrackingPoller(store, service, 5000, events).poll();
    expect(calls.at(-1)).toMatchObject({ path: "/v1/events?since=c1", body: { tokens: ["tok"] } });
    expect(told).toHaveLength(2);
  });

  it("skips invalid events and continues", async () => {
    const onEvent = vi.fn();
    sendTracked();
    const wrong = [{ id: {} }, { token: 1 }, { kind: "constructor" }, { at: "soon" }, { device_class: {} }];
    const events = [null, ...wrong.map((field, n) => ({ ...load(`w${n}`, 30), ...field })), load("a", 31)];
    answer.body = { events, cursor: "c1" };
    await new TrackingPoller(store, service, 5000, {
      beforePoll: async () => {},
      onAppVersions: vi.fn(),
      onEvent,
    }).poll();
    expect(
      store.tracking.list()[0]!.recipients[0]!.events.map(({ id, deviceClass }) => [id, deviceClass]),
    ).toEqual([
      ["w4", "unknown"],
      ["a", "unknown"],
    ]);
  });

  it("copes with a recipient who loads the picture again and again", async () => {
    const events: PollerEvents = { beforePoll: async () => {}, onAppVersions: vi.fn(), onEvent: vi.fn() };
    sendTracked();
    const loads = Array.from({ length: 20_000 }, (_, n) => load(`e${n}`, 30));
    answer.body = { events: [...loads, { ...load("last", 40), kind: "click" }], cursor: "c1" };
    const began = performance.now();
    await new TrackingPoller(store, service, 5000, events).poll();
    expect(performance.now() - began).toBeLessThan(20_000);
    const [recipient] = store.tracking.list()[0]!.recipients;
    expect(recipient).toMatchObject({ status: "read" });
    expect(recipient!.events.length).toBeLessThan(1000);
  });
});
