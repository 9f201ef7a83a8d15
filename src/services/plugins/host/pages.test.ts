import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { aManifest } from "../../../../test/plugins/packages";
import type { PluginRecord } from "../../../common/records/plugins";
import { PluginPages } from "./pages";

const folder = mkdtempSync(join(tmpdir(), "pages-"));
afterAll(() => rmSync(folder, { recursive: true }));
mkdirSync(join(folder, "plugin", "a"), { recursive: true });
writeFileSync(join(folder, "secret.txt"), "secret");
writeFileSync(join(folder, "plugin", "a", "b.PNG"), "picture");
writeFileSync(join(folder, "plugin", 'x"><script>.js'), "script");
writeFileSync(join(folder, "plugin", "big.png"), Buffer.alloc(19 * 1024 * 1024));
writeFileSync(join(folder, "plugin", "plain.svg"), '<svg><circle r="9"/></svg>');
const level = (_: unknown, at: number) => `<g id="a${at + 1}">${`<use href="#a${at}"/>`.repeat(10)}</g>`;
writeFileSync(
  join(folder, "plugin", "endless.svg"),
  `<svg>${Array.from({ length: 7 }, level).join("")}</svg>`,
);

const plugin = {
  id: "com.example.7",
  manifest: { ...aManifest(), background: 'x"><script>.js' },
  enabled: true,
  killedReason: null,
  path: join(folder, "plugin"),
} as unknown as PluginRecord;

const ORIGIN = "https://COM.example.7.plugin.invalid";
const frame = `${ORIGIN}/__bg.html`;

const pagesOf = (record: PluginRecord, onFlood: (pluginId: string) => void = () => {}) =>
  new PluginPages((id) => (id === record.id ? record : null), "the script", onFlood);

const ask = (path: string, changes: Partial<PluginRecord> = {}) =>
  pagesOf({ ...plugin, ...changes }).answer({ url: ORIGIN + path, frame });

it("serves a plug-in its files, its script and the page that runs it", async () => {
  expect(await ask("/a/b.PNG?x#y")).toMatchObject({ status: 200, headers: { "content-type": "image/png" } });
  expect(String((await ask("/__sdk/nuvelo-plugin-sdk.js"))?.body)).toBe("the script");
  const page = String((await ask("/__bg.html"))?.body);
  expect(page.match(/src="[^"]*"/g)).toEqual([
    'src="https://com.example.7.plugin.invalid/__sdk/nuvelo-plugin-sdk.js"',
    'src="https://com.example.7.plugin.invalid/x%22%3E%3Cscript%3E.js"',
  ]);
  expect(await ask("/x%22%3E%3Cscript%3E.js")).toMatchObject({ status: 200 });
});

it.each([
  "/",
  "/a",
  "/a/",
  "/lost.txt",
  "/a%2F..%2F..%2Fsecret.txt",
  "/..%2fsecret.txt",
  "/a//b.PNG",
  "/a%00",
  "/%",
])("has nothing at %s, and says so under the same policy", async (path) => {
  const answer = await ask(path);
  expect(answer).toMatchObject({ status: 404, headers: { "content-type": "text/plain" } });
  expect(answer?.headers["content-security-policy"]).toMatch(/^default-src 'none'; script-src 'self' https:/);
});

it("serves nothing of a plug-in that may not run, and nothing else at all", async () => {
  expect(await ask("/__sdk/nuvelo-plugin-sdk.js", { enabled: false })).toMatchObject({ status: 404 });
  expect(await ask("/a/b.PNG", { killedReason: "" })).toMatchObject({ status: 404 });
  const pages = pagesOf(plugin);
  expect(await pages.answer({ url: "https://example.com/a/b.PNG" })).toBeNull();
  expect(await pages.answer({ url: "http://com.example.7.plugin.invalid/a/b.PNG" })).toBeNull();
});

it("gives the window only icons that it can draw safely", async () => {
  const statusOf = async (path: string) => (await pagesOf(plugin).answer({ url: ORIGIN + path }))?.status;
  expect(await Promise.all(["/plain.svg", "/endless.svg", "/big.png"].map(statusOf))).toEqual([
    200, 404, 404,
  ]);
});

it.each([
  ["large files", "/big.png", 60, 5],
  ["missing files", "/", 21_000, 0],
])("stops a plug-in that asks for too many %s, until it is forgiven", async (_, path, times, served) => {
  const floods: string[] = [];
  const pages = pagesOf(plugin, (id) => floods.push(id));
  const isServed = async (path: string) =>
    (await pages.answer({ url: ORIGIN + path, frame }))?.status === 200;
  const outcomes = await Promise.all(Array.from({ length: times }, () => isServed(path)));
  expect(outcomes.filter(Boolean)).toHaveLength(served);
  expect([floods, await isServed("/plain.svg")]).toEqual([[plugin.id], false]);
  pages.resetBudget(plugin.id);
  expect(await isServed("/plain.svg")).toBe(true);
});

it("lets neither a mail nor another plug-in use up a plug-in's budget", async () => {
  const floods: string[] = [];
  const pages = pagesOf(plugin, (id) => floods.push(id));
  for (const stranger of [undefined, "https://com.example.other.plugin.invalid/__bg.html"]) {
    for (let time = 0; time < 60; time++) {
      expect(await pages.answer({ url: `${ORIGIN}/big.png`, frame: stranger })).toMatchObject({
        status: 404,
      });
    }
  }
  expect([floods, (await pages.answer({ url: `${ORIGIN}/big.png`, frame }))?.status]).toEqual([[], 200]);
});
