import dns from "node:dns";
import { readdirSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { inbox } from "../../../../test/fixtures/engineWithMail";
import { aDecryptedBody, aFolder, anEnvelope } from "../../../../test/fixtures/records";
import { WebService } from "../../../../test/fixtures/webService";
import { SDK, type TestFrame } from "../../../../test/plugins/frame";
import { TestHost } from "../../../../test/plugins/testHost";
import { PLUGIN_PERMISSIONS, type PluginPermission } from "../../../common/plugins/permissions";
import { parseListUnsubscribe } from "./unsubscribe";

let test: TestHost;
beforeEach(() => {
  test = new TestHost().signedIn();
});
afterEach(() => test.program.close());

/** Runs calls in a plug-in's page; a refusal is returned as "code: message". */
const calling =
  (frame: TestFrame) =>
  <T = unknown>(call: string): Promise<T | string> =>
    frame.run<T>(call).catch((error: { code: number; message: string }) => `${error.code}: ${error.message}`);

const withAll = (permissions: PluginPermission[] = PLUGIN_PERMISSIONS) =>
  test.run("", { permissions, allowedDomains: ["api.example.com", "127.0.0.1"] }).then(calling);

describe("calls of plug-ins", () => {
  it("need the user's permission, which is checked first", async () => {
    const call = await withAll([]);
    expect(await call("nuvelo.ui.notify()")).toBe('-32001: Permission "notifications" is not granted');
    expect(await call("nuvelo.mail.listMessages()")).toBe(
      '-32001: Permission "mail.metadata" is not granted',
    );
    expect(await call("nuvelo.host.info().then(({ granted }) => granted)")).toEqual([]);

    test.plugins.setEnabled("com.example.sums", false);
    expect(await call("nuvelo.storage.keys()")).toBe("-32003: Plugin is disabled");
    await test.plugins.uninstall("com.example.sums");
    expect(await call("nuvelo.storage.keys()")).toBe("-32003: Plugin is not installed");
  });

  it.each([
    ["toString", "-32601", "Unknown method toString"],
    ["__proto__", "-32601", "Unknown method __proto__"],
    ["mail.send", "-32601", "Unknown method mail.send"],
  ])("reach no method %s", async (method, code, message) => {
    await test.install();
    const request = { nuvelo: 1, type: "request", id: "1", method };
    const context = { surface: "background", ...test.looking } as const;
    const { response } = await test.plugins.rpc("com.example.sums", request, context);
    expect(response).toMatchObject({ id: "1", error: { code: Number(code), message } });
    const { response: none } = await test.plugins.rpc("com.example.sums", { id: "2" }, context);
    expect(none).toMatchObject({ id: "2", error: { code: -32600 } });
  });

  it.each([
    ["storage.get()", "key is required"],
    ["storage.get(5)", "key must be a string"],
    ["storage.get('k'.repeat(129))", "key is longer than 128 characters"],
    ["storage.set('k', 'x'.repeat(262143))", "value exceeds 262144 bytes"],
    ["secrets.set('k', 'x'.repeat(16385))", "value is longer than 16384 characters"],
    ["host.fetch('https://evil.example/')", "evil.example is not in the plugin's allowedDomains", "-32002"],
    ["host.fetch('http://api.example.com/')", "url rejected (scheme)"],
    ["host.fetch('https://me:pw@api.example.com/')", "url rejected (credentials-in-url)"],
    ["host.fetch('https://api.example.com/', { method: 'TRACE' })", "unsupported method"],
    ["ui.openExternal('file:///etc/passwd')", "url rejected (scheme)"],
    ["ui.openDialog({ entry: '../a.html' })", "entry must be an .html file inside the package"],
    ["ui.registerCommand({ id: 'a b', title: '' })", "id: letters, digits, . _ : - only"],
    ["compose.removeAttachment(1.5)", "index must be a non-negative integer"],
    ["compose.readAttachment('2', { length: 0 })", "length must be 1..8388608"],
    ["compose.addAttachment({ filename: 'a', mimeType: 'b', base64: '-_' })", "base64 is not valid"],
    ["compose.open({ to: 'nobody' })", "to must be email addresses"],
    ["labels.flag(['m1'], { seen: 'yes' })", "flags must contain seen and/or flagged"],
    ["labels.flag([], { seen: true })", "messageIds must be a non-empty array of ids (max 500)"],
    ["labels.flag(['lost'], { seen: true })", "no such messages"],
    ["labels.move(['m1'], {})", "target.folderId is required"],
    ["labels.move(['m1'], { role: 'attic' })", "target.role must be archive | trash | spam | inbox"],
    ["labels.apply(['m1'], 'Attic')", 'folder "Attic" does not exist in that account', "-32006"],
    ["mail.unsubscribe()", "No message is open", "-32007"],
    [
      "ai.registerTool({ name: 'a', description: '' }, () => {})",
      "declare extensionPoints.aiTools in plugin.json",
      "-32001",
    ],
    [
      "auth.signIn({ url: 'https://api.example.com/', redirectUri: 'http://10.0.0.1/' })",
      "redirectUri must be https (or http://127.0.0.1 for development)",
    ],
    [
      "account.authorize({ url: 'https://id.example/login', redirectUri: 'https://api.example.com/' })",
      "url must be Kestro Vandu ID's /authorize page",
      "-32002",
    ],
  ])("say what is wrong: %s", async (call, message, code = "-32602") => {
    const answer = await (await withAll())(`nuvelo.${call}`);
    expect(answer).toBe(`${code}: ${message}`);
  });

  it("include every method that the SDK calls, some of them only after a click", async () => {
    await test.install({ permissions: PLUGIN_PERMISSIONS });
    const calls = new Set([...SDK.matchAll(/call\("([\w.]+)"/g)].map(([, method]) => method!));
    expect(calls.size).toBe(43);
    const context = { surface: "background", ...test.looking, hasRecentClick: false } as const;
    const refused: string[] = [];
    for (const method of calls) {
      const request = { nuvelo: 1, type: "request", id: "1", method };
      const { response } = await test.plugins.rpc("com.example.sums", request, context);
      const message = response.error?.message ?? "";
      expect([method, message]).not.toEqual([method, `Unknown method ${method}`]);
      if (message.startsWith("only within 5 seconds after the user clicks")) refused.push(method);
    }
    expect(refused).toEqual([
      "mail.unsubscribe",
      "ui.showSidebar",
      "ui.openDialog",
      "ui.saveFile",
      "auth.signIn",
      "account.authorize",
    ]);
  });

  it("keep values and secrets, each plug-in its own", async () => {
    const call = await withAll();
    await call("nuvelo.storage.set('list', [1, { a: 2 }])");
    await call("nuvelo.storage.set('nothing')");
    await call("nuvelo.secrets.set('__proto__', 'token')");
    expect(await call("nuvelo.storage.get('list')")).toEqual([1, { a: 2 }]);
    expect(await call("nuvelo.storage.keys()")).toEqual(["list", "nothing"]);
    expect(await call("nuvelo.secrets.get('__proto__')")).toBe("token");

    const other = calling(await test.run("", { id: "com.example.other" }));
    expect(await other("nuvelo.storage.get('list')")).toBeNull();
    expect(await other("nuvelo.secrets.get('__proto__')")).toBeNull();

    const megabytes = "for (let i = 0; i < 21; i++) await nuvelo.storage.set('k' + i, 'x'.repeat(262000))";
    expect(await call(`(async () => { ${megabytes} })()`)).toBe("-32602: storage quota exceeded (5 MB)");
  });

  it("write no new secrets over those that can't be read now", async () => {
    const call = await withAll();
    await call("nuvelo.secrets.set('old', '1')");
    const { secrets } = test.program;
    const read = secrets.read.bind(secrets);
    secrets.read = () => ({ state: "unreadable" });
    await call("nuvelo.secrets.set('new', '2')");
    secrets.read = read;
    const files = readdirSync(join(test.program.folder, "secrets"));
    expect(files.filter((name) => /^plugin-secrets.*\.bak$/.test(name))).toHaveLength(1);
    expect(await call("nuvelo.secrets.get('old')")).toBeNull();
  });

  it("change mail like the user does", async () => {
    const call = await withAll();
    const { store, engine } = test.program;
    await call("nuvelo.labels.move(['m1', 'm2'], { role: 'trash' })");
    expect(store.getMessage("m1")?.folderId).toBe("me-trash");
    await engine.messages.undo();
    expect(store.getMessage("m1")?.folderId).toBe("me-inbox");
    await call("nuvelo.labels.apply(['m1'], ' CUSTOM ')");
    expect(store.getMessage("m1")?.folderId).toBe("me-custom");
    expect(
      await call("nuvelo.mail.listMessages({ from: 'SHOP2' }).then((found) => found.map(({ id }) => id))"),
    ).toEqual(["m2"]);
  });

  it("leave letters alone, which might never be sent otherwise", async () => {
    const call = await withAll();
    const { store } = test.program;
    const drafts = aFolder("me", "drafts");
    store.upsertFolders([drafts]);
    // Another program's draft may lack the flag, and the folder of all mail shows a draft as well.
    store.upsertMessages([
      anEnvelope(drafts, 1, { id: "foreign" }),
      anEnvelope(aFolder("me", "all"), 2, { id: "copy", flags: { draft: true } }),
    ]);
    const refusal = "-32602: drafts and letters to be sent can't be changed";
    expect(await call("nuvelo.labels.move(['foreign'], { role: 'trash' })")).toBe(refusal);
    expect(await call("nuvelo.labels.apply(['copy'], 'custom')")).toBe(refusal);
    expect(await call("nuvelo.labels.flag(['foreign', 'copy'], { flagged: true })")).toBe(refusal);
    expect(await call("nuvelo.labels.apply(['m1'], 'drafts')")).toBe("-32602: mail can't be moved to Drafts");

    await call("nuvelo.labels.move(['foreign', 'm1'], { role: 'trash' })");
    expect(store.getMessages(["foreign", "m1"]).map(({ folderId }) => folderId)).toEqual([
      "me-drafts",
      "me-trash",
    ]);
  });

  const found = (query: string) =>
    `nuvelo.mail.listMessages(${query}).then((found) => found.map(({ id, snippet }) => id + snippet))`;

  it("find and preview mail by its text only with the right to read it", async () => {
    const { store } = test.program;
    store.upsertMessages([anEnvelope(inbox, 4, { id: "m4", subject: "Café code", snippet: "Enter 823145" })]);
    store.setBody(aDecryptedBody("m1", "Swordfish"));

    const call = await withAll(["mail.metadata"]);
    expect(await call(found("{ limit: 2 }"))).toEqual(["m4", "m3"]);
    for (const text of ["enter", "8", "code 8", "sword", "name", "label:x", "*"]) {
      expect([text, await call(found(`{ query: '${text}' }`))]).toEqual([text, []]);
    }
    expect(await call(found("{ query: 'CAFE  \"code\"' }"))).toEqual(["m4"]);
    expect(await call(found("{ query: 'invoice shop2@ me@example' }"))).toEqual(["m2"]);
    expect(await call(found("{ query: 'invoice', limit: 2 }"))).toEqual(["m3", "m2"]);
    expect(await call(found("{ query: 'invoice', from: 'shop1', accountId: 'me' }"))).toEqual(["m1"]);
    expect(await call(found("{ query: 'invoice', accountId: 'other' }"))).toEqual([]);

    const reader = await withAll(["mail.content"]);
    expect(await reader(found("{ query: 'enter 8' }"))).toEqual(["m4Enter 823145"]);
    expect(await reader(found("{ query: 'sword' }"))).toEqual(["m1Swordfish"]);
  });

  it("send the user's AI ten requests a minute, even after a reinstallation", async () => {
    const ask = "nuvelo.ai.requestSummary('text')";
    for (let i = 0; i < 10; i++) expect(await (await withAll())(ask)).toMatchObject({ ok: false });
    await test.plugins.uninstall("com.example.sums");
    const call = await withAll();
    expect(await call(ask)).toMatch(/^-32006: too many AI requests; try again in (60|[45]\d) seconds$/);
    const seconds = `${ask}.catch(({ data }) => data.retryAfterSeconds)`;
    expect(await call(seconds)).toBeGreaterThan(40);
    const other = calling(await test.run("", { id: "com.example.other", permissions: ["ai.use"] }));
    expect(await other(ask)).toMatchObject({ ok: false });
  });

  it("pass window-only work to the window, prefixed with the plug-in's name", async () => {
    const frame = await test.run("", { permissions: ["compose.modify"] });
    test.looking.activeDraftId = "d1";
    await frame.run("nuvelo.compose.insertText('hello', { draftId: '' })");
    await frame.run(
      "nuvelo.compose.addAttachment({ filename: '../../x?.pdf', mimeType: 'a/b', base64: 'YQ\\n==' })",
    );
    await frame.run("nuvelo.ui.openDialog({ entry: 'a.HTM', title: 'Enter your PIN', width: 5000 })");
    await frame.run("nuvelo.ui.showToast('done')");
    expect(frame.operations).toEqual([
      { kind: "compose.insertText", draftId: "d1", text: "hello" },
      {
        kind: "compose.addAttachment",
        draftId: "d1",
        attachment: { filename: "x_.pdf", mimeType: "a/b", base64: "YQ==" },
      },
      {
        kind: "ui.openDialog",
        pluginId: "com.example.sums",
        entry: "a.HTM",
        title: "Sums: Enter your PIN",
        width: 1200,
      },
      { kind: "ui.showToast", text: "Sums: done" },
    ]);
  });

  it("call the plug-in by the name that the user reads", async () => {
    test.program.store.setSettings({ locale: "th" });
    const frame = await test.run("", { name: "Bank", localized: { th: { name: "บันทึก" } } });
    await frame.run("nuvelo.ui.showToast('hi')");
    expect(frame.operations).toEqual([{ kind: "ui.showToast", text: "บันทึก: hi" }]);
    expect(test.program.payloads("plugins:notice")).toMatchObject([{ text: "บันทึก 1.0.0" }]);
    expect(test.plugins.list()).toMatchObject([{ manifest: { name: "บันทึก" } }]);
  });

  it("open only a few things outside the window in a minute", async () => {
    const call = await withAll();
    const answers = [];
    for (let i = 0; i < 12; i++)
      answers.push(await call("nuvelo.ui.openExternal('https://api.example.com/')"));
    expect(test.program.desktop.opened).toHaveLength(10);
    expect(answers.at(-1)).toBe("-32006: too many of these within a minute");
  });
});

describe("requests to the network", () => {
  let service: WebService;

  beforeEach(async () => {
    service = await new WebService(({ path }) => {
      if (path === "/moved") return { status: 302, headers: { location: "/secret", "set-cookie": "a=1" } };
      if (path === "/large") return { body: Buffer.alloc(5 * 1024 * 1024 + 1, "x") };
      return path === "/never" ? new Promise(() => {}) : { body: "héllo" };
    }).start();
  });
  afterEach(() => service.close());

  it("carry the plug-in's data, but can't impersonate others", async () => {
    const call = await withAll();
    const headers = "{ Cookie: 'a', Origin: 'b', 'X_y': 'c', Authorization: 'mine', Bad: 'a\\nb' }";
    const init = `{ method: 'put', headers: ${headers}, body: { a: 1 } }`;
    expect(
      await call(`nuvelo.host.fetch('${service.url}/x?y', ${init}).then((answer) => answer.text())`),
    ).toBe("héllo");
    expect(service.calls).toMatchObject([
      {
        method: "PUT",
        path: "/x?y",
        text: '{"a":1}',
        headers: { authorization: "mine", "content-type": "application/json" },
      },
    ]);
    expect(Object.keys(service.calls[0]!.headers)).not.toEqual(expect.arrayContaining(["cookie"]));
    expect(Object.keys(service.calls[0]!.headers)).not.toEqual(expect.arrayContaining(["origin"]));
  });

  it("follow no redirects, and are limited in time and size", async () => {
    const call = await withAll();
    const moved = await call<{ status: number; headers: object }>(
      `nuvelo.host.fetch('${service.url}/moved')`,
    );
    expect(moved).toMatchObject({ status: 302, ok: false, headers: { location: "/secret" } });
    expect(JSON.stringify(moved)).not.toContain("a=1");
    expect(service.calls.map(({ path }) => path)).toEqual(["/moved"]);
    expect(await call(`nuvelo.host.fetch('${service.url}/large')`)).toBe("-32602: response too large");
    expect(await call(`nuvelo.host.fetch('${service.url}/never', { timeoutMs: 1000.5 })`)).toBe(
      "-32005: request timed out",
    );
    expect(await call("nuvelo.host.fetch('http://127.0.0.1:9/')")).toBe("-32006: network error");
  });
});

describe("unsubscribing from a mailing list", () => {
  const ways = (header: string, post = "") =>
    parseListUnsubscribe({ "List-Unsubscribe": header, "list-unsubscribe-post": post }, false);

  it("reads what the mail offers", () => {
    const header =
      "<http://a.example/>, <https://b.example/u>,\r\n\t<mailto:off@list.example?subject=stop+it>, <https://me@c.example/>, <mailto:a@b.example,c@d.example>";
    expect(ways(header, " list-unsubscribe = one-click ")).toEqual({
      oneClick: "https://b.example/u",
      links: ["https://b.example/u"],
      mailto: [{ address: "off@list.example", subject: "stop it", body: "" }],
    });
    expect(ways(header).oneClick).toBeNull();
  });

  it.each([
    "https://192.168.1.10/",
    "https://localhost./",
    "https://x.localhost/",
    "https://x.local./",
    "https://intranet/",
    "https://[::1]/",
    "https://0x7f.1/",
  ])("never calls the user's own network: %s", async (address) => {
    const call = await withAll();
    const { store } = test.program;
    const headers = {
      "list-unsubscribe": `<${address}>`,
      "list-unsubscribe-post": "List-Unsubscribe=One-Click",
    };
    store.setBody({
      messageId: "m1",
      text: "",
      html: null,
      headers,
      auth: { spf: "none", dkim: "none", dmarc: "none" },
    });
    test.looking.currentMessageId = "m1";
    // A local name can have a public address, or any address at all behind some proxies.
    const lookup = vi.spyOn(dns, "lookup");
    syncBuiltinESMExports();
    expect(await call("nuvelo.mail.unsubscribe()")).toMatchObject({
      method: "one-click",
      ok: false,
      status: 0,
    });
    expect(lookup).not.toHaveBeenCalled();
    lookup.mockRestore();
    syncBuiltinESMExports();
  });
});
