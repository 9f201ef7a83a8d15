import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { BRAND } from "../../common/brand";

const SIGN_IN_TIMEOUT_MS = 5 * 60_000;

interface CodeListener {
  port: number;
  code: Promise<string>;
  close(): void;
}

/** Listens on loopback for the browser's redirect from the provider's sign-in page. */
export async function listenForCode(expectedState: string): Promise<CodeListener> {
  const { promise: code, resolve, reject } = deferred<string>();
  const limit = setTimeout(() => reject(new Error("Sign-in timed out.")), SIGN_IN_TIMEOUT_MS);

  const server = createServer((request, response) => {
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
    clearTimeout(limit);
    if (isGood) resolve(received);
    else reject(new Error(error || "Invalid OAuth response"));
  });
  const close = () => {
    clearTimeout(limit);
    server.close();
  };

  try {
    await new Promise<void>((listening, failed) => {
      server.once("error", failed);
      server.listen(0, "127.0.0.1", listening);
    });
  } catch (error) {
    close();
    throw error;
  }
  return { port: (server.address() as AddressInfo).port, code, close };
}

function renderPage(heading: string, line: string): string {
  return `<!doctype html><html><body style="font-family:sans-serif"><h2>${heading}</h2><p>${line}</p></body></html>`;
}

function deferred<T>() {
  let resolve!: (value: T) => void;
  let reject!: (error: Error) => void;
  const promise = new Promise<T>((yes, no) => {
    resolve = yes;
    reject = no;
  });
  // It may reject before anything awaits it.
  promise.catch(() => {});
  return { promise, resolve, reject };
}
