import { createServer } from "node:http";
import { createServer as createMailServer } from "node:net";
import type { Writable } from "node:stream";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { listen } from "../../test/fixtures/loopback";
import { MB } from "../common/messageSize";
import { lookupKey } from "../core/secure/keyLookup";
import { ImapConnection } from "../providers/imap/imapConnection";
import { gatewayHealth } from "./ai/providers/gateway";
import { callService } from "./ai/providers/transport";
import { DavConnection } from "./contacts/carddav/davConnection";
import { RegistryDocuments } from "./plugins/registry/documents";
import { TrackingService } from "./tracking/trackingService";

const PIECE = Buffer.alloc(MB, " ");
let sent = 0;

/** Sends spaces for as long as the client is connected. */
function sendWithoutEnd(listener: Writable): void {
  const send = () => {
    while (!listener.destroyed && listener.write(PIECE)) sent += PIECE.length;
    sent += PIECE.length;
  };
  listener.on("drain", send);
  send();
}

const server = createServer((request, response) => {
  request.resume();
  response.writeHead(request.method === "PROPFIND" ? 207 : 200);
  sendWithoutEnd(response);
});
const mailServer = createMailServer((socket) => {
  socket.on("error", () => {});
  socket.write("* OK ");
  sendWithoutEnd(socket);
});
let url = "";
let mailPort = 0;

beforeAll(async () => {
  url = `http://127.0.0.1:${await listen(server)}`;
  mailPort = await listen(mailServer);
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
  mailServer.close();
});

describe("a server that never stops sending", () => {
  const clients: Record<string, () => Promise<unknown>> = {
    "a mailbox": () =>
      new ImapConnection(
        { host: "127.0.0.1", port: mailPort, secure: false },
        { kind: "password", user: "", password: "" },
      ).connect(),
    "an address book": () =>
      new DavConnection({ username: "", password: "", isTrustedHost: () => true }).propfind(
        url,
        "<d:resourcetype/>",
        "0",
      ),
    "the AI gateway": () => gatewayHealth(url),
    "an AI service": () =>
      callService({ label: "", baseUrl: url, headers: {} }, "/models", undefined as never, { retries: 0 }),
    "the tracking service": () => new TrackingService(url, "key").fetchEventsSince(null, [], () => {}),
    "the plug-in registry": () => new RegistryDocuments(url, "").fetchCatalogue(),
    "a key directory": () => lookupKey("ann@example.com", undefined as never, () => fetch(url)),
  };

  test.each(Object.entries(clients))("%s is disconnected before memory runs out", async (_, ask) => {
    sent = 0;
    await ask().catch(() => null);
    expect(sent).toBeGreaterThan(0);
    expect(sent).toBeLessThan(150 * MB);
  });
});
