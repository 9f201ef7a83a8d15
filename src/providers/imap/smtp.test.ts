import { createServer } from "node:net";
import { expect, it } from "vitest";
import { listen } from "../../../test/fixtures/loopback";
import { sendViaSmtp } from "./smtp";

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
      const answer = command.endsWith(".") ? "250 Taken" : ANSWERS[command.slice(0, 4)];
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
  expect(sent.rejected).toEqual(["refused@ไทย.example"]);
});
