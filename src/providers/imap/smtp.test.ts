import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { createServer as createTlsServer } from "node:tls";
import { expect, it } from "vitest";
import { eventually } from "../../../test/fixtures/eventually";
import { listen } from "../../../test/fixtures/loopback";
import { makeCertificate } from "../../../test/servers/authority";
import { classifyAccountError } from "../../common/accountErrors";
import { sendViaSmtp, verifySmtp } from "./smtp";
import { isDisconnection } from "./worker/errorKinds";

const ANSWERS: Record<string, string> = {
  EHLO: "250 AUTH PLAIN",
  AUTH: "235 Welcome",
  MAIL: "250 Go on",
  RCPT: "250 Go on",
  DATA: "354 Go on",
};

it("sends to non-ASCII domains through a server that supports only ASCII", async () => {
  const heard: string[] = [];
  const server = createServer((client) => {
    client.write("220 Hello\r\n");
    client.on("data", (data) => {
      const command = data.toString().trim();
      heard.push(command);
      const answer = command.endsWith(".")
        ? "250 2.0.0 OK <own@server> [Hostname=x]"
        : ANSWERS[command.slice(0, 4)];
      if (answer) client.write(`${/refused/.test(command) ? "550 No such user" : answer}\r\n`);
    });
  });
  const port = await listen(server);
  const people = ["info@bücher.example", "refused@ไทย.example"];
  const sent = await sendViaSmtp(
    { host: "127.0.0.1", port, secure: false },
    { kind: "password", user: "me", password: "secret" },
    Buffer.from("Subject: Hello\r\n\r\nHello\r\n"),
    { from: "me@bücher.example", to: people },
  );
  server.close();
  expect(heard.join("\n")).toContain("MAIL FROM:<me@xn--bcher-kva.example>");
  expect(heard).toContain("RCPT TO:<info@xn--bcher-kva.example>");
  expect(sent).toMatchObject({ rejected: ["refused@ไทย.example"], messageId: "own@server" });
});

it.each(["plain text", "TLS"])("sends nothing more over %s once the program has ended", async (kind) => {
  const folder = mkdtempSync(join(tmpdir(), "smtp-"));
  const { certificate, key } = makeCertificate(folder);
  const options = { cert: readFileSync(certificate), key: readFileSync(key) };
  rmSync(folder, { recursive: true });
  let receiver: Socket | undefined;
  const accept = (client: Socket) => {
    client.write("220 Hello\r\n");
    client.on("data", (data) => {
      const command = data.toString().slice(0, 4);
      client.write(`${ANSWERS[command]}\r\n`);
      if (command !== "DATA") return;
      client.removeAllListeners("data").pause();
      receiver = client;
    });
  };
  const server = kind === "TLS" ? createTlsServer(options, accept) : createServer(accept);
  const port = await listen(server);
  sendViaSmtp(
    { host: "127.0.0.1", port, secure: kind === "TLS" },
    { kind: "password", user: "me", password: "secret" },
    Buffer.alloc(1_000_000, "x\r\n"),
    { from: "me@example.test", to: ["you@example.test"] },
  ).catch(() => {});
  const client = await eventually(() => receiver);
  // Everything is on its way by now.
  await pause(500);
  const [endProgram] = process.listeners("exit").slice(-1);
  endProgram?.(0);
  const end = new Promise((resolve) => {
    client
      .on("error", ({ code }: NodeJS.ErrnoException) => resolve(code))
      .on("end", () => resolve("complete"));
  });
  client.resume();
  expect(await end).toBe("ECONNRESET");
  server.close();
});

it("doesn't blame the password when the server is busy", async () => {
  const server = createServer((client) => {
    client.write("220 Hello\r\n");
    client.on("data", (data) =>
      client.write(
        data.toString().startsWith("AUTH") ? "454 4.7.0 Too many login attempts\r\n" : "250 AUTH PLAIN\r\n",
      ),
    );
  });
  const port = await listen(server);
  const attempt = verifySmtp(
    { host: "127.0.0.1", port, secure: false },
    { kind: "password", user: "me", password: "secret" },
  );
  const error = await attempt.catch((failure) => failure);
  server.close();
  expect(error.message).toBe("454 4.7.0 Too many login attempts");
  expect(classifyAccountError(error)).toBe("unknown");
  // The other letters wait, too.
  expect(isDisconnection(error)).toBe(true);
});
