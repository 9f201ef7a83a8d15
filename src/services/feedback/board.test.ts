import { afterEach, beforeEach, expect, it } from "vitest";
import { aMailStore } from "../../../test/fixtures/mailStore";
import { type WebAnswer, WebService } from "../../../test/fixtures/webService";
import type { MailDb } from "../../core/mailDb";
import { FeatureBoard } from "./board";

const EXISTING = { id: "r1", title: "Dark icons", votes: 3, voted: false };
const INPUT = { title: "Dark icons", details: "", email: "  ", website: "" };

let store: MailDb;
let service: WebService;
let answer: WebAnswer;
let board: FeatureBoard;

beforeEach(async () => {
  store = aMailStore().db;
  service = await new WebService(() => answer).start();
  board = new FeatureBoard(`${service.url}/`, store);
});
afterEach(() => {
  service.close();
  store.close();
});

const refused = (status: number, code: string, message: string) => ({ ok: false, status, code, message });

it.each([
  ["a new one", 201, { request: EXISTING }, { ok: true, value: { kind: "created", request: EXISTING } }],
  [
    "a known one",
    409,
    { existing: EXISTING },
    { ok: true, value: { kind: "duplicate", existing: EXISTING } },
  ],
  ["a known one that isn't named", 409, {}, refused(409, "error", "Request failed (409)")],
  ["a refusal", 422, { error: "bad", message: "title: too vague" }, refused(422, "bad", "title: too vague")],
  ["a web page for an answer", 500, "<html>", refused(500, "error", "Request failed (500)")],
  ["one with nonsense in it", 422, { error: 5, message: {} }, refused(422, "error", "Request failed (422)")],
])("submits a request and reports %s", async (_, status, body, expected) => {
  answer = { status, body };
  expect(await board.submit(INPUT)).toMatchObject(expected);
  const voterId = service.calls[0]!.headers["x-voter-id"];
  expect(voterId).toMatch(/^[\w-]{22}$/);
  expect(service.calls[0]!.body).toEqual({
    title: "Dark icons",
    details: "",
    website: "",
    source: "desktop",
    voterId,
  });
});

it("searches for similar requests, and drops invalid entries", async () => {
  answer = { body: { items: [EXISTING, { id: 1 }, null, { ...EXISTING, votes: "many" }] } };
  expect(await board.similar("ab ")).toEqual({ ok: true, value: [] });
  expect(service.calls).toEqual([]);
  expect(await board.similar("x".repeat(1000))).toEqual({ ok: true, value: [EXISTING] });
  expect(service.calls[0]!.path).toBe(`/v1/feature-requests/similar?q=${"x".repeat(400)}`);
});

it("votes under one id, and says so when the board can't be reached", async () => {
  store.setKv("feedback.voterId", "too short");
  answer = { body: { votes: 4, voted: true } };
  expect(await board.vote("a/b")).toEqual({ ok: true, value: { votes: 4, voted: true } });
  await board.unvote("a/b");
  expect(service.calls.map(({ method, path }) => `${method} ${path}`)).toEqual([
    "POST /v1/feature-requests/a%2Fb/vote",
    "DELETE /v1/feature-requests/a%2Fb/vote",
  ]);
  expect(new Set(service.calls.map(({ headers }) => headers["x-voter-id"])).size).toBe(1);
  service.close();
  expect(await board.vote("a")).toEqual(refused(0, "network", ""));
});
