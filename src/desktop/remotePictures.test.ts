import { createServer, type IncomingHttpHeaders, type ServerResponse } from "node:http";
import { afterAll, beforeAll, expect, test } from "vitest";
import { listen } from "../../test/fixtures/loopback";
import { publicOrLoopbackFetch } from "../core/publicFetch";
import { fetchPicture } from "./remotePictures";

let headers: IncomingHttpHeaders = {};
const unfinished: ServerResponse[] = [];
const server = createServer((request, response) => {
  headers = request.headers;
  const isPicture = request.url !== "/page";
  response.setHeader("content-type", isPicture ? "image/png" : "text/html");
  response.setHeader("set-cookie", "seen=1");
  if (request.url === "/slow") {
    response.write(Buffer.alloc(19 * 1024 * 1024));
    unfinished.push(response);
    return;
  }
  response.end(Buffer.alloc(request.url === "/huge" ? 21 * 1024 * 1024 : 3, 7));
});
let port = 0;
const ask = (path: string, resourceType = "Image") =>
  fetchPicture(
    { url: `http://127.0.0.1:${port}${path}`, resourceType, method: "GET" },
    publicOrLoopbackFetch,
  );

beforeAll(async () => {
  port = await listen(server);
});
afterAll(() => server.close());

test("a picture loads, and its server learns nothing about the reader", async () => {
  await ask("/a.png");
  const answer = await ask("/a.png");
  expect(Buffer.from(answer!.body)).toEqual(Buffer.alloc(3, 7));
  expect(answer!.headers).not.toHaveProperty("set-cookie");
  expect(headers).not.toHaveProperty("cookie");
  expect(headers).not.toHaveProperty("referer");
});

test("responses that aren't pictures or are too large are refused", async () => {
  expect(await ask("/page")).toBeNull();
  expect(await ask("/huge")).toBeNull();
  expect(await ask("/a.png", "Fetch")).toBeNull();
});

test("many large pictures at once don't fill the memory, and later ones load again", async () => {
  let refused = 0;
  const asked = Array.from({ length: 15 }, async () => {
    if ((await ask("/slow")) === null) refused++;
  });
  // Ten of them fit in 200 MB.
  await expect.poll(() => refused).toBeGreaterThanOrEqual(5);
  for (const response of unfinished) response.end();
  await Promise.all(asked);
  expect(await ask("/a.png")).not.toBeNull();
});
