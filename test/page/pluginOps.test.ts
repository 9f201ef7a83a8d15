import { fileURLToPath } from "node:url";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Draft } from "../../src/common/records/drafts";
import { openBrowser } from "./browser";
import { bundleModules } from "./modules";

interface Modules {
  Editor: new (options: { extensions: unknown }) => { getHTML(): string };
  EXTENSIONS: unknown;
  OpenDraft: new (draft: unknown) => { current: Draft };
  useStore: { setState(part: { composers: unknown[] }): void };
  runOperation(openDraft: unknown, editor: unknown, operation: unknown): null;
  cleanHtml(html: string, allowedDomains: string[]): string;
  pluginBridge: {
    registerComposer(draftId: string, handler: (operation: unknown) => null): () => void;
  };
  runRendererOp(frame: { pluginId: string }, operation: unknown): Promise<unknown>;
}

const FILES = [
  "src/renderer/compose/editor/schema.ts",
  "src/renderer/compose/OpenDraft.ts",
  "src/renderer/compose/pluginOps.ts",
  "src/renderer/plugins/cleanHtml.ts",
  "src/renderer/plugins/frames/operations.ts",
  "src/renderer/plugins/pluginBridge.ts",
  "src/renderer/store/store.ts",
  fileURLToPath(import.meta.resolve("@tiptap/core")),
];

let browser: Browser;
let page: Page;
beforeAll(async () => {
  const script = bundleModules(FILES);
  browser = await openBrowser();
  page = await browser.newPage();
  await page.addScriptTag({ content: await script });
});
afterAll(() => browser?.close());

const file = (filename: string) => ({ filename, mimeType: "text/plain", base64: "" });
const OPERATIONS = [
  { draftId: "d", kind: "compose.insertText", text: "1 < 2\r\nyes" },
  {
    draftId: "d",
    kind: "compose.insertHtml",
    html: "<b onclick='x()'>!</b><script>x()</script>",
    allowedDomains: [],
  },
  { draftId: "d", kind: "compose.setSubject", subject: "Sums" },
  { draftId: "d", kind: "compose.addAttachment", attachment: file("a") },
  { draftId: "d", kind: "compose.addAttachment", attachment: file("b") },
  { draftId: "d", kind: "compose.replaceAttachment", index: 1, attachment: file("c") },
  { draftId: "d", kind: "compose.removeAttachment", index: 0 },
  { draftId: "d", kind: "compose.removeAttachment", index: 1 },
  { draftId: "closed", kind: "compose.setSubject", subject: "Lost" },
  { draftId: null, kind: "compose.setSubject", subject: "Lost" },
];

test("plug-ins write into a draft and change its files; impossible operations are refused", async () => {
  const result = await page.evaluate(async (operations) => {
    const { modules } = globalThis as unknown as { modules: Modules };
    const draft = { id: "d", subject: "", attachments: [] };
    modules.useStore.setState({ composers: [draft] });
    const openDraft = new modules.OpenDraft(draft);
    const editor = new modules.Editor({ extensions: modules.EXTENSIONS });
    modules.pluginBridge.registerComposer("d", (operation) =>
      modules.runOperation(openDraft, editor, operation),
    );
    const refusals: unknown[] = [];
    for (const operation of operations)
      await modules
        .runRendererOp({ pluginId: "p" }, operation)
        .catch(({ code, message }) => refusals.push({ code, message }));
    const { subject, attachments } = openDraft.current;
    return {
      html: editor.getHTML(),
      subject,
      files: attachments.map(({ filename }) => filename),
      refusals,
    };
  }, OPERATIONS);
  expect(result).toEqual({
    html: "<p>1 &lt; 2<br>yes<strong>!</strong></p>",
    subject: "Sums",
    files: ["c"],
    refusals: [
      { code: -32602, message: "no attachment at that index" },
      { code: -32007, message: "That composer is not open" },
      { code: -32007, message: "No message is being composed" },
    ],
  });
});

const HONEST =
  '<a href="https://example.org/" style="color: rgb(1, 2, 3)">a</a><img src="https://a.own.example/b"><img src="data:image/png;base64,AAAA">';
const CLEANED = [
  [HONEST, HONEST],
  ['<div data-zm47-signature=""><img src="https://evil.example/a">a</div>', "<div>a</div>"],
  [
    '<img src="//evil.example"><img src="http://a.own.example"><img src="https://a.own.example@evil.example">',
    "",
  ],
  [
    '<img srcset="https://evil.example/a"><video poster="https://evil.example/a"></video>',
    "<img><video></video>",
  ],
  [
    '<table background="https://evil.example/a"></table><style>@import "//evil.example"</style>',
    "<table></table>",
  ],
  [
    '<p style="color:red;background:URL(//evil.example);--a:\\75rl(//evil.example)">a</p>',
    '<p style="color:red">a</p>',
  ],
  [`<p style="background:image-set('//evil.example' 1x)">a</p>`, '<p style="">a</p>'],
];

test("a plug-in's HTML loads nothing from outside its own domains", async () => {
  const cleaned = await page.evaluate((cases) => {
    const { modules } = globalThis as unknown as { modules: Modules };
    return cases.map(([html]) => [html, modules.cleanHtml(html!, ["*.own.example"])]);
  }, CLEANED);
  expect(cleaned).toEqual(CLEANED);
});
