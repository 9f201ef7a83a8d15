import { createServer, type Server, type Socket } from "node:net";
import { afterEach, expect, test } from "vitest";
import { listen } from "../../../test/fixtures/loopback";
import { buildSieveScript, hasUsersText, newScriptParts, splitScript } from "./sieveScript";
import { type SievePush, syncSieve } from "./syncSieve";

let server: Server;
const heard: string[] = [];
afterEach(() => server?.close());

/** Greets with the capabilities, then answers each command by its first word; unlisted commands get OK. */
async function push(
  capabilities: string[],
  answers: Record<string, string>,
  changes: Partial<SievePush> = {},
) {
  heard.length = 0;
  server = createServer((socket: Socket) => {
    if (capabilities.length > 0) socket.write(`${capabilities.join("\r\n")}\r\nOK\r\n`);
    socket.on("error", () => {});
    socket.on("data", (data) => {
      const [word = ""] = String(data).split(/\s/);
      heard.push(word);
      socket.write(answers[word] ?? "OK\r\n");
    });
  });
  return syncSieve({
    host: "127.0.0.1",
    port: await listen(server),
    security: "none",
    timeoutMs: 300,
    user: "me@x.org",
    password: "secret",
    trash: "Trash",
    entries: [{ pattern: "spam@bad.example", kind: "address", name: "", createdAt: "" }],
    ...changes,
  });
}

const SIEVE = '"SIEVE" "fileinto"';
const PLAIN = '"SASL" "PLAIN"';

test.each([
  ["another service", ['"IMPLEMENTATION" "x"'], {}, {}, "unsupported", "no-sieve"],
  ["no encryption", [SIEVE, PLAIN], {}, { security: "starttls" }, "unsupported", "no-tls"],
  ["a refused encryption", [SIEVE, PLAIN, '"STARTTLS"'], { STARTTLS: "NO\r\n" }, {}, "error", "network"],
  ["silence", [], {}, {}, "error", "timeout"],
  ["no plain sign-in", [SIEVE, '"SASL" "GSSAPI"'], {}, {}, "unsupported", "no-plain"],
  ["a wrong password", [SIEVE, PLAIN], { AUTHENTICATE: 'NO (AUTH) "no"\r\n' }, {}, "error", "auth"],
  ["a refused script", [SIEVE, PLAIN], { PUTSCRIPT: "NO {3}\r\nbad\r\n" }, {}, "error", "refused"],
  ["a Trash that can't be named", [SIEVE, PLAIN], {}, { trash: "a\nb" }, "error", "network"],
] as const)("%s gives a reason, and the password is sent only over a secure connection", async (...row) => {
  const [, capabilities, answers, changes, state, reason] = row;
  expect(await push([...capabilities], answers, changes)).toEqual({ state, reason, patterns: [] });
  if (reason === "no-tls" || reason === "network")
    expect(heard.includes("AUTHENTICATE")).toBe("trash" in changes);
});

test("names may be sent as literals; our filter is kept up to date beside the user's active one", async () => {
  const scripts = '{17}\r\nzm47-mail-blocked\r\n"mine" ACTIVE\r\nOK\r\n';
  expect(await push([SIEVE, PLAIN], { LISTSCRIPTS: scripts })).toMatchObject({ state: "local" });
  expect(heard).toEqual(["AUTHENTICATE", "LISTSCRIPTS", "GETSCRIPT", "PUTSCRIPT", "LOGOUT"]);
});

test("a filter that the server keeps in force counts as still there", async () => {
  const LISTSCRIPTS = '"zm47-mail-blocked" ACTIVE\r\nOK\r\n';
  const refused = { LISTSCRIPTS, SETACTIVE: "NO\r\n", DELETESCRIPT: "NO\r\n" };
  expect(await push([SIEVE, PLAIN], refused, { entries: [] })).toMatchObject({ state: "error" });
});

test("a server that can't mark mail as read, and an address with special characters", () => {
  const entries = [{ pattern: 'a*"b@x.org', kind: "address" as const }];
  const lines = buildSieveScript(newScriptParts(false), entries, 'My "Bin"').split("\r\n");
  expect(lines[0]).toBe('require ["fileinto"];');
  expect(lines.slice(3, 5)).toEqual([
    'if anyof (address :all :is "from" "a*\\"b@x.org") {',
    '  fileinto "My \\"Bin\\"";',
  ]);
});

const BLOCKED = [
  { pattern: 'a"b@x.org', kind: "address" },
  { pattern: "*.example", kind: "domain" },
] as const;
const OURS = buildSieveScript(newScriptParts(true), BLOCKED, "Trash");

test.each([
  ["as written", OURS, "ours"],
  ["with other line ends", OURS.replaceAll("\r", ""), "ours"],
  ["with unescaped wildcards, as earlier versions wrote it", OURS.replace("\\\\*", "*"), "ours"],
  ["with a comment added", `# mine\r\n${OURS}`, "shared"],
  ["with a rule before ours", OURS.replace("if anyof", "if true { keep; }\r\nif anyof"), "shared"],
  ["with a sender added by hand", OURS.replace('"*.example"', '["*.example", "z.example"]'), "edited"],
  ["with an action added", OURS.replace("  stop;", "  keep;\r\n  stop;"), "edited"],
  ["replaced", "keep;\r\n", "edited"],
])("our script %s", (_, script, kind) => {
  const parts = splitScript(script);
  expect(parts ? (hasUsersText(parts) ? "shared" : "ours") : "edited").toBe(kind);
});

test.each([
  ["can't be read", "NO\r\n", "error"],
  ["files into a folder that the user chose", OURS.replace('"Trash"', '"Mine"'), "local"],
  ["is not UTF-8", `${OURS}# \ufffd\r\n`, "local"],
])("a script that %s is left as it is", async (_, text, state) => {
  const GETSCRIPT = state === "error" ? text : `{${Buffer.byteLength(text)}}\r\n${text}\r\nOK\r\n`;
  const answers = { LISTSCRIPTS: '"zm47-mail-blocked" ACTIVE\r\nOK\r\n', GETSCRIPT };
  expect(await push([SIEVE, PLAIN], answers, { previousTrash: "Trash" })).toMatchObject({ state });
  expect(heard).not.toContain("PUTSCRIPT");
});
