import { createServer } from "node:http";
import { gzipSync } from "node:zlib";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { listen } from "../../test/fixtures/loopback";
import { createRestrictedFetch, isPublicAddress, publicFetch, type RestrictedFetch } from "./publicFetch";

const asked: string[] = [];
const server = createServer(({ url = "" }, response) => {
  asked.push(url);
  const location = new URL(url, "http://x").searchParams.get("to");
  if (location) response.writeHead(302, { location }).end();
  else if (url === "/endless") response.write("x");
  else response.writeHead(200, { "content-encoding": "gzip" }).end(gzipSync("hello"));
});
let port = 0;
beforeAll(async () => {
  port = await listen(server);
});
beforeEach(() => {
  asked.length = 0;
});
afterAll(() => server.close());

const get = (fetch: RestrictedFetch, url: string, signal = AbortSignal.timeout(20_000)) =>
  fetch(url, { headers: {}, signal });
/** Here 127.0.0.1 plays the part of the internet. */
const fromOneHost = createRestrictedFetch((address) => address === "127.0.0.1");

test("local addresses are distinguished from public ones", () => {
  const local =
    `0.0.0.0 10.1.2.3 100.100.1.1 127.9.9.9 169.254.169.254 172.31.0.1 192.168.1.1 :: ::1 fd12::1 fe80::1
    ::ffff:c0a8:101 ::ffff:127.0.0.1 64:ff9b::a00:1`.split(/\s+/);
  const outside = ["172.32.0.1", "198.18.0.1", "2001:db8::1", "::ffff:198.18.0.1", "64:ff9b::c612:1"];
  expect([...local, ...outside].filter(isPublicAddress)).toEqual(outside);
});

test.each(["127.0.0.1", "localhost", "2130706433", "0x7f.1", "[::ffff:127.0.0.1]"])(
  "this computer is not called as %s",
  async (host) => {
    await expect(get(publicFetch, `http://${host}:${port}/`)).rejects.toThrow("local-address");
    expect(asked).toEqual([]);
  },
);

test("redirects are followed, and each is checked", async () => {
  const answer = await get(fromOneHost, `http://localhost:${port}/?to=/packed`);
  expect(await answer.text()).toBe("hello");
  const inward = get(fromOneHost, `http://127.0.0.1:${port}/?to=http://127.0.0.2:${port}/`);
  await expect(inward).rejects.toThrow("local-address");
  await expect(get(fromOneHost, `http://127.0.0.1:${port}/?to=file:///etc/passwd`)).rejects.toThrow();
});

test("the signal also aborts a response that has begun", async () => {
  const limit = new AbortController();
  const answer = await get(fromOneHost, `http://127.0.0.1:${port}/endless`, limit.signal);
  limit.abort();
  await expect(answer.text()).rejects.toThrow();
});
