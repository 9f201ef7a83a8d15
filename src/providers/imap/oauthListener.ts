import { once } from "node:events";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { BRAND } from "../../common/brand";

const SIGN_IN_TIMEOUT_MS = 5 * 60_000;

/** Listens on loopback for the browser's redirect from the provider's sign-in page. */
export async function listenForCode(expectedState: string) {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const code = receiveCode(server, expectedState);
  // It may reject before anything awaits it.
  code.catch(() => {});
  return { port: (server.address() as AddressInfo).port, code, close: () => server.close() };
}

function receiveCode(server: Server, expectedState: string): Promise<string> {
  return new Promise((resolve, reject) => {
    setTimeout(() => reject(new Error("Sign-in timed out.")), SIGN_IN_TIMEOUT_MS).unref();
    server.on("request", (request, response) => {
      const { pathname, searchParams } = new URL(request.url ?? "/", "http://127.0.0.1");
      if (pathname !== "/callback") {
        response.writeHead(404).end();
        return;
      }
      const error = searchParams.get("error");
      const received = searchParams.get("code");
      const isGood = !error && received && searchParams.get("state") === expectedState;
      response.writeHead(200, { "content-type": "text/html; charset=utf-8", connection: "close" });
      response.end(
        isGood
          ? renderPage(`Signed in to ${BRAND}`, "You can close this window and return to the app.")
          : renderPage("Sign-in failed", "You can close this window."),
      );
      if (isGood) resolve(received);
      else reject(new Error(error || "Invalid OAuth response"));
    });
  });
}

function renderPage(heading: string, line: string): string {
  return `<!doctype html><html><body style="font-family:sans-serif"><h2>${heading}</h2><p>${line}</p></body></html>`;
}
