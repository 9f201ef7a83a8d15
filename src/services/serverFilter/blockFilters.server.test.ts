import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { TestEngine } from "../../../test/fixtures/engine";
import { eventually } from "../../../test/fixtures/eventually";
import { type MailUser, mailServers } from "../../../test/servers/mailServers";
import { readMailbox } from "../../../test/servers/readMailbox";
import { ManageSieveClient } from "./manageSieveClient";

const servers = mailServers();
const server = { host: "localhost", port: servers.ports.sieve, security: "starttls" } as const;
let user: MailUser;
let program: TestEngine;

beforeEach(async () => {
  user = servers.addUser();
  program = new TestEngine({ testOverrides: { sieve: server } });
  program.engine.startAll();
  await program.addAccount(servers, user);
});
afterEach(() => program.close());

async function withSieve<T>(work: (client: ManageSieveClient) => Promise<T>): Promise<T> {
  const client = new ManageSieveClient({ ...server, timeoutMs: 8000 });
  await client.connect();
  await client.startTls();
  await client.authenticatePlain(user.email, user.password);
  const found = await work(client);
  await client.logout();
  return found;
}

const block = (email: string, domain = false) =>
  program.engine.blocking.block({ senders: [{ email, name: "" }], domain, deleteExisting: false });
const SCRIPT = "zm47-mail-blocked";
const ourScript = () => withSieve((client) => client.getScript(SCRIPT));
const from = (sender: string) => `From: ${sender}\r\nSubject: ${sender}\r\n\r\nHello\r\n`;
const stateWhen = (wanted: string) =>
  eventually(async () =>
    (await program.engine.blocking.list()).accounts.find(({ state }) => state === wanted),
  );

it("blocks while the program is closed, and removes its filter with the last block", async () => {
  await block("spam@bad.example");
  await block("anyone@worse.example", true);
  const { patterns } = await stateWhen("server");
  expect(patterns.sort()).toEqual(["spam@bad.example", "worse.example"]);
  expect((await ourScript()).split("\r\n")).toEqual([
    'require ["fileinto", "imap4flags"];',
    "# Blocked senders - written by Nuvelo Mail. Edit the list in Nuvelo Mail (Settings > Inbox & labels > Blocked senders);",
    "# changes made here are replaced.",
    'if anyof (address :all :is "from" "spam@bad.example",',
    '          address :all :matches "from" "spam+*@bad.example",',
    '          address :domain :is "from" "worse.example",',
    '          address :domain :matches "from" "*.worse.example") {',
    '  fileinto :flags "\\\\Seen" "Trash";',
    "  stop;",
    "}",
    "",
  ]);

  await program.engine.stopAll();
  await servers.deliver(
    user,
    from("Spam+7@bad.example"),
    from("x@deep.worse.example"),
    from("ann@fine.example"),
  );
  const [first, second] = await readMailbox(servers, user, "Trash");
  expect([first?.flags, second?.flags]).toEqual([["\\Seen"], ["\\Seen"]]);
  expect(await readMailbox(servers, user, "INBOX")).toHaveLength(1);

  program.engine.startAll();
  for (const pattern of patterns) program.engine.blocking.unblock(pattern);
  await stateWhen("none");
  expect(await withSieve((client) => client.listScripts())).toEqual([]);
});

it("takes wildcards in a sender's domain literally", async () => {
  await block("win@*.example", true);
  await stateWhen("server");
  await servers.deliver(user, from("bank@mail.bank.example"));
  expect(await readMailbox(servers, user, "INBOX")).toHaveLength(1);
});

it("keeps its script up to date and in place for an active script that includes it", async () => {
  await block("first@bad.example");
  await stateWhen("server");
  await withSieve(async (client) => {
    await client.putScript('my "own"', `require "include";\r\ninclude :personal "${SCRIPT}";\r\n`);
    await client.setActive('my "own"');
  });
  await block("spam@bad.example");
  expect(await stateWhen("local")).toMatchObject({ reason: "other-filters", patterns: [] });
  expect(await ourScript()).toContain("spam@bad.example");

  program.engine.blocking.unblock("first@bad.example");
  program.engine.blocking.unblock("spam@bad.example");
  await stateWhen("none");
  expect(await ourScript()).not.toContain("spam@bad.example");
  expect(await withSieve((client) => client.listScripts())).toContainEqual({
    name: 'my "own"',
    active: true,
  });
});

it("keeps a rule that the user added to its script", async () => {
  await block("spam@bad.example");
  await stateWhen("server");
  const own = 'elsif header :contains "subject" ["ann", "ก\\\\"] { fileinto "Archive"; }\r\n';
  const edited = (await ourScript()) + own;
  await withSieve((client) => client.putScript(SCRIPT, edited));

  program.engine.blocking.unblock("spam@bad.example");
  await stateWhen("none");
  expect(await ourScript()).not.toContain("spam@bad.example");
  await servers.deliver(user, from("ann@fine.example"));
  expect(await readMailbox(servers, user, "Archive")).toHaveLength(1);

  await block("spam@bad.example");
  await stateWhen("server");
  expect(await ourScript()).toBe(edited);
});

it("removes its filter when the account is removed", async () => {
  await block("spam@bad.example");
  const { accountId } = await stateWhen("server");
  await program.engine.accounts.remove(accountId);
  await eventually(() => withSieve(async (client) => (await client.listScripts()).length === 0));
});

it("removes a filter that was stored when the program was killed", async () => {
  const { store } = program;
  const setKv = store.setKv.bind(store);
  // Everything that the program would have recorded afterwards is lost.
  vi.spyOn(store, "setKv").mockImplementation((key, value) => {
    if ((value as { state?: string }).state !== "server") setKv(key, value);
  });
  await block("spam@bad.example");
  await eventually(() => withSieve(async (client) => (await client.listScripts()).length === 1));
  await program.quit();

  program = new TestEngine({ folder: program.folder, testOverrides: { sieve: server } });
  program.engine.startAll();
  program.engine.blocking.unblock("spam@bad.example");
  await eventually(() => withSieve(async (client) => (await client.listScripts()).length === 0));
});

it("removes a filter although the service refused all connections when the last sender was unblocked", async () => {
  await block("spam@bad.example");
  await stateWhen("server");
  await program.quit();

  const sieve = { ...server, port: 9 };
  program = new TestEngine({ folder: program.folder, testOverrides: { sieve } });
  program.engine.startAll();
  program.engine.blocking.unblock("spam@bad.example");
  await stateWhen("unsupported");

  sieve.port = server.port;
  await program.engine.blocking.block({ senders: [], domain: false, deleteExisting: false });
  await stateWhen("none");
  expect(await withSieve((client) => client.listScripts())).toEqual([]);
});
