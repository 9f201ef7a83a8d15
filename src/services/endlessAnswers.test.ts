import { createServer } from "node:http";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { listen } from "../../test/fixtures/loopback";
import { MB } from "../common/messageSize";
import { lookupKey } from "../core/secure/keyLookup";
import { gatewayHealth } from "./ai/providers/gateway";
import { callService } from "./ai/providers/transport";
import { DavConnection } from "./contacts/carddav/davConnection";
import { RegistryDocuments } from "./plugins/registry/documents";
import { TrackingService } from "./tracking/trackingService";

const PIECE = Buffer.alloc(MB, " ");
let sent = 0;

/** Sends spaces for as long as somebody listens. */
const server = createServer((request, response) => {
  request.resume();
  response.writeHead(request.method === "PROPFIND" ? 207 : 200);
  const send = () => {
    while (!response.destroyed && response.write(PIECE)) sent += PIECE.length;
    sent += PIECE.length;
  };
  response.on("drain", send);
  send();
});
let url = "";

beforeAll(async () => {
  url = `http://127.0.0.1:${await listen(server)}`;
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

describe("a server that sends without end", () => {
  const clients: Record<string, () => Promise<unknown>> = {
    "an address book": () =>
      new DavConnection({ username: "", password: "" }).propfind(url, "<d:resourcetype/>", "0"),
    "the AI gateway": () => gatewayHealth(url),
    "an AI service": () =>
      callService({ label: "", baseUrl: url, headers: {} }, "/models", undefined as never, { retries: 0 }),
    "the tracking service": () => new TrackingService(url, "key").eventsSince(null, [], () => {}),
    "the plug-in registry": () => new RegistryDocuments(url, "").catalogue(),
    "a key directory": () => lookupKey("ann@example.com", undefined as never, () => fetch(url)),
  };

  test.each(Object.entries(clients))("%s is left before memory runs out", async (_, ask) => {
    sent = 0;
    await ask().catch(() => null);
    expect(sent).toBeGreaterThan(0);
    expect(sent).toBeLessThan(150 * MB);
  });
});
