import { webcrypto } from "node:crypto";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { signedPackage } from "./packages";
import { TestHost } from "./testHost";

/** Runs the examples for plug-in authors the way their users would. */

const host = new TestHost().signedIn();
afterAll(() => host.program.close());

async function run(name: string) {
  const folder = join("examples", name);
  const files = Object.fromEntries(
    readdirSync(folder).map((file) => [file, readFileSync(join(folder, file))]),
  );
  const path = join(host.program.folder, `${name}.nuveloplugin`);
  writeFileSync(path, await signedPackage(files));
  const preview = await host.plugins.inspectPackage(path);
  expect(preview!.warnings).toEqual([]);
  const { id } = await host.plugins.install(preview!.token);
  return host.open(id, String(files["background.js"] ?? ""));
}

test("greeting writes to the first recipient", async () => {
  const frame = await run("greeting");
  frame.perform = ({ kind }) =>
    kind === "compose.getDraft" ? { to: [{ name: "Ann Other", email: "ann@example.net" }] } : null;
  await host.plugins.runCommand(frame.pluginId, "greet", { source: "composeToolbar", draftId: "d" });
  expect(frame.operations.at(-1)).toEqual({
    kind: "compose.insertText",
    draftId: "d",
    text: "Hello Ann,\n\n",
  });
});

test("seal signs a letter with a key that it keeps", async () => {
  const frame = await run("seal");
  const mail = Buffer.from("Subject: hello\r\n\r\nhello\r\n");
  const draft = host.program.engine.compose.newDraft("me");
  const seal = async () => {
    const hook = host.program.sending.hook!;
    const sealed = Buffer.from(await hook.change(mail, draft, { from: "", to: [] })).toString();
    const [header, ...rest] = sealed.split("\r\n");
    expect(rest.join("\r\n")).toBe(mail.toString());
    return Buffer.from(header!.replace("X-Seal: ", ""), "base64");
  };
  await seal();
  const { d: _, key_ops, ...publicKey } = JSON.parse(String(await frame.run("nuvelo.secrets.get('key')")));
  const algorithm = { name: "ECDSA", namedCurve: "P-256", hash: "SHA-256" };
  const key = await webcrypto.subtle.importKey("jwk", publicKey, algorithm, true, ["verify"]);
  for (const signature of [await seal(), await seal()]) {
    expect(await webcrypto.subtle.verify(algorithm, key, signature, mail)).toBe(true);
  }
});
