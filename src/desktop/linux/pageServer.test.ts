import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { PageServer } from "./pageServer";

const folder = mkdtempSync(join(tmpdir(), "nuvelo-page-"));
let server: PageServer;

beforeAll(async () => {
  mkdirSync(join(folder, "page"));
  writeFileSync(join(folder, "page", "index.html"), "the page");
  writeFileSync(join(folder, "secret"), "not the page");
  server = new PageServer(join(folder, "page"));
  await server.start();
});

afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

function ask(method: string, path: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const asked = request({ host: "127.0.0.1", port: server.port, method, path, agent: false });
    asked.on("response", async (response) => {
      const parts = await response.toArray();
      resolve(`${response.statusCode} ${Buffer.concat(parts)}`.trim());
    });
    asked.on("connect", () => resolve("connected"));
    asked.on("error", reject).end();
  });
}

test.each([
  ["GET", "http://nuvelo.localhost/", "200 the page"],
  ["GET", "http://nuvelo.localhost/../secret", "404"],
  ["GET", "http://nuvelo.localhost/%2e%2e/secret", "404"],
  ["GET", "http://example.com/", "403"],
  // A request that another program's browser would send.
  ["GET", "/", "403"],
  ["POST", "http://nuvelo.localhost/", "403"],
])("the window's proxy serves the page and nothing else: %s %s", async (method, path, answer) => {
  expect(await ask(method, path)).toBe(answer);
});

test("the window's proxy opens no tunnel to other hosts", async () => {
  await expect(ask("CONNECT", "example.com:443")).rejects.toThrow();
});
