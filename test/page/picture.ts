/**
 * Takes pictures of the page over a made-up mailbox, and saves the screen reader text beside each:
 *   node test/page/pictures.mjs OUT-FOLDER [start of a name …]
 */
import { readFileSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "playwright-core";
import type { UpdateStatus } from "../../src/common/records/updates";
import { AI_SHOTS } from "./aiShots";
import { openBrowser } from "./browser";
import { MOMENT_SHOTS } from "./momentShots";
import { PageCore, type PageOptions } from "./pageCore";
import { servePage } from "./servePage";

export interface Shot {
  size?: [width: number, height: number];
  dark?: boolean;
  options?: PageOptions;
  /** Changes the program behind the page before it opens. */
  prepare?: (core: PageCore) => void | Promise<void>;
  /** The page that the settings open with. */
  section?: string;
  /** Puts the page into the state that the picture should show. */
  act?: (page: Page, core: PageCore) => Promise<void>;
}

const SMALL: [number, number] = [920, 600];
const LARGE: [number, number] = [1320, 840];
const thai = { settings: { locale: "th" } } satisfies PageOptions;

const openRow = (n: number) => async (page: Page) => {
  await page.locator("[data-id]").nth(n).click();
  await page.waitForTimeout(700);
};
const goTo = (name: string) => (page: Page) =>
  page.getByRole("button", { name, exact: true }).first().click();

const SETTINGS = [
  "general",
  "appearance",
  "accounts",
  "contacts",
  "signatures",
  "inbox",
  "reading",
  "composing",
  "notifications",
  "rules",
  "tracking",
  "security",
  "updates",
  "feedback",
  "about",
];
const toSettings = (page: Page) => page.getByRole("button", { name: /^(Settings|การตั้งค่า)$/ }).click();

const designSignature = async (page: Page) => {
  await toSettings(page);
  const words = { 1: "Architect", 3: "Riverside Studio", 4: "+66 2 123 4567", 7: "riverside.example" };
  for (const [n, text] of Object.entries(words)) {
    await page.locator("[data-setting=signature] label + div input").nth(Number(n)).fill(text);
  }
};

const body = (page: Page) => page.getByRole("textbox", { name: /Write your message|เขียนข้อความ/ });

/** A letter with a little of everything that the editor can do. */
const compose = async (page: Page) => {
  await page.keyboard.press("c");
  await page.getByRole("combobox").first().fill("jon");
  await page.waitForTimeout(250);
  await page.keyboard.press("Enter");
  await page.getByRole("textbox", { name: /^(Subject|เรื่อง|หัวเรื่อง)$/ }).fill("The summer house in June");
  await body(page).click();
  await page.keyboard.type("Hi Jonas,");
  await page.keyboard.press("Enter");
  await page.keyboard.type("we would like to come for ");
  await page.keyboard.press("Control+b");
  await page.keyboard.type("two weeks");
  await page.keyboard.press("Control+b");
  await page.keyboard.type(" in June. What we need:");
  await page.keyboard.press("Enter");
  await page.keyboard.type("- Keys for four people\nThe new floor plan\n\nSee you soon 👋");
};

const wizard = (preset: string, fill?: (page: Page) => Promise<void>) => async (page: Page) => {
  await page.getByRole("button", { name: preset }).click();
  await page.waitForTimeout(100);
  await fill?.(page);
};
const wrongPassword = wizard("Other email", async (page) => {
  await page.getByLabel("Email address").fill("anna@riverside.example");
  await page.getByLabel("Password", { exact: true }).fill("wrong");
  await page.waitForTimeout(200);
  await page.keyboard.press("Enter");
  await page.waitForTimeout(200);
});

const update = (status: Partial<UpdateStatus>) => (core: PageCore) => {
  const prompt = { enabled: true, dismissed: null, requested: null };
  const now = core.program.engine.security.updateStatus();
  core.answer("security:updateStatus", () => ({ ...now, version: "1.2.0", auto: false, prompt, ...status }));
};
const SILENT = { enabled: false, dismissed: null, requested: null };
const important = { note: "Mends a fault by which letters could stay unsent.", noteTh: null };

const board = (core: PageCore) => {
  const value = ["A calendar beside the mail", "Show the calendar of invitations"].map((title, n) => {
    return { id: title, title, votes: 12 - n, voted: n === 0 };
  });
  core.answer("feedback:similar", () => ({ ok: true, value }));
};
const askFeature = (button: string) => async (page: Page) => {
  await goTo(button)(page);
  await page.getByRole("textbox").first().fill("Show my calendar");
  await page.waitForTimeout(500);
};

const windowPicture = (core: PageCore) => {
  const bytes = readFileSync("docs/pictures/inbox.png").toString("base64");
  const dataUrl = `data:image/png;base64,${bytes}`;
  core.answer("reports:capture", () => ({ token: "t", dataUrl, width: 1320, height: 840, bytes: 1 }));
};
const reportProblem = async (page: Page) => {
  await openSettings("Feedback")(page);
  await goTo("Report a problem")(page);
};
const openSettings = (section: string) => async (page: Page) => {
  await goTo("Settings")(page);
  await page.getByRole("navigation", { name: "Settings" }).getByRole("button", { name: section }).click();
};

/** Many accounts and labels with long names, and an extremely long name, subject and address. */
const crowded = (core: PageCore) => {
  const { store } = core.program;
  const [first] = store.listAccounts();
  for (let n = 3; n < 15; n++) {
    const displayName = `Office for Very Long Names and Other Matters ${n}`;
    const email = `the.office.for.very.long.names.and.other.matters.${n}@subdomain.riverside.example`;
    store.upsertAccount({ ...first!, id: `a${n}`, displayName, email, position: n });
  }
  for (let n = 0; n < 300; n++) store.labels.create(`Letters that nobody has answered since ${n}`, "#3C9D63");
  const [mail] = core.messages("Floor plans");
  const name = "Prof. Dr. Maximiliane Elisabeth von Hohenstein-Waldburg zu Riverside";
  store.upsertMessages([
    {
      ...mail!,
      subject: "Unaufschiebbare".repeat(12),
      from: { name, email: `${"long.".repeat(12)}name@riverside.example` },
    },
  ]);
};

const seenNews = (version: string) => (core: PageCore) =>
  core.answer("whatsNew:status", () => ({
    suppressed: false,
    install: "upgrade",
    seen: { version, ids: [] },
  }));

const SHOTS: Record<string, Shot> = {
  intro: { options: { deps: { isTestDriven: false } } },
  "intro-th-dark": { dark: true, size: SMALL, options: { ...thai, deps: { isTestDriven: false } } },
  update: { prepare: update({ state: "available" }) },
  "update-important-dark": { dark: true, prepare: update({ state: "downloaded", important }) },
  "update-th": { size: SMALL, options: thai, prepare: update({ state: "downloaded" }) },
  news: { prepare: seenNews("0.1.12") },
  "news-th-dark": { dark: true, size: SMALL, options: thai, prepare: seenNews("0.1.17") },
  "news-all": {
    act: async (page) => {
      await openSettings("About")(page);
      await goTo("What’s new")(page);
    },
  },
  updates: { prepare: update({ state: "available", prompt: SILENT }), act: openSettings("Updates") },
  report: {
    prepare: windowPicture,
    act: async (page) => {
      await reportProblem(page);
      await page.getByRole("textbox").first().fill("The list jumps when mail arrives.");
      await page.getByRole("switch", { name: /diagnostic/ }).click();
      await goTo("See what’s included")(page);
    },
  },
  "report-picture-dark": {
    dark: true,
    prepare: windowPicture,
    act: async (page) => {
      await reportProblem(page);
      await page.getByRole("switch", { name: /screenshot/ }).click();
    },
  },
  feature: { prepare: board, act: askFeature("Feedback") },
  "feature-th-dark": { dark: true, size: SMALL, options: thai, prepare: board, act: askFeature("ความคิดเห็น") },
  privacy: {
    act: async (page) => {
      await openSettings("Security")(page);
      await page.locator("[data-setting=privacy]").scrollIntoViewIfNeeded();
    },
  },
  ...AI_SHOTS,
  ...MOMENT_SHOTS,
  compose: { act: compose },
  "compose-dark": { dark: true, act: compose },
  "compose-small": { size: SMALL, act: compose },
  "compose-th": { size: SMALL, dark: true, options: thai, act: compose },
  "compose-files": {
    act: async (page) => {
      await compose(page);
      await page.getByRole("button", { name: "Attach files" }).click();
    },
  },
  "compose-suggest": {
    act: async (page) => {
      await page.keyboard.press("c");
      await page.getByRole("combobox").first().fill("s");
      await page.waitForTimeout(250);
    },
  },
  wizard: { options: { accounts: 0 } },
  "wizard-small-dark": { size: SMALL, dark: true, options: { accounts: 0 } },
  "wizard-th": { options: { accounts: 0, settings: { locale: "th" } } },
  "wizard-gmail": { options: { accounts: 0 }, act: wizard("Gmail") },
  "wizard-wrong": { size: SMALL, options: { accounts: 0 }, act: wrongPassword },
  mail: { act: openRow(0) },
  "mail-dark": { dark: true, act: openRow(0) },
  "mail-small": { size: SMALL, act: openRow(1) },
  "mail-small-dark-th": { size: SMALL, dark: true, options: thai, act: openRow(1) },
  "mail-th": { options: thai, act: openRow(1) },
  "mail-glass": { options: { settings: { glass: true } }, act: openRow(3) },
  "mail-glass-dark": { dark: true, options: { settings: { glass: true } }, act: openRow(3) },
  "mail-compact-one": { options: { accounts: 1, settings: { density: "compact" } } },
  "mail-bottom": { options: { settings: { readingPane: "bottom" } }, act: openRow(2) },
  "no-account": { options: { accounts: 0 } },
  crowded: { prepare: crowded, act: openRow(0) },
  "crowded-small-dark": { size: SMALL, dark: true, prepare: crowded },
  "crowded-th": { size: SMALL, options: thai, prepare: crowded, act: openRow(0) },
  "crowded-labels": {
    size: SMALL,
    prepare: crowded,
    act: async (page) => {
      await goTo("Manage labels")(page);
      await page.waitForTimeout(1500);
    },
  },
  "crowded-menu": {
    size: SMALL,
    prepare: crowded,
    act: (page) => page.locator("[data-id]").first().click({ button: "right" }),
  },
  "crowded-compose": { size: SMALL, prepare: crowded, act: compose },
  tracking: { act: goTo("Read tracking") },
  "tracking-th-dark": { size: SMALL, dark: true, options: thai, act: goTo("การติดตามการอ่าน") },
  empty: { options: { messages: 0 }, act: goTo("Starred") },
  locked: { options: { locked: true } },
  palette: { act: (page) => page.keyboard.press("Control+k") },
  help: { act: (page) => page.keyboard.press("?") },
  undo: {
    act: async (page) => {
      await openRow(0)(page);
      await page.keyboard.press("e");
    },
  },
};

for (const section of SETTINGS) {
  const shot = { section, act: section === "signatures" ? designSignature : toSettings };
  SHOTS[`settings-${section}`] = shot;
  SHOTS[`settings-${section}-dark-th`] = { ...shot, dark: true, options: thai };
  SHOTS[`settings-${section}-small`] = { ...shot, size: SMALL };
  SHOTS[`settings-${section}-small-dark-th`] = { ...shot, size: SMALL, dark: true, options: thai };
}

const [folder = "pictures", ...wanted] = process.argv.slice(2);
await mkdir(folder, { recursive: true });
const server = await servePage();
const browser = await openBrowser();
try {
  for (const [name, shot] of Object.entries(SHOTS)) {
    if (wanted.length > 0 && !wanted.some((start) => name.startsWith(start))) continue;
    const [width, height] = shot.size ?? LARGE;
    const page = await browser.newPage({
      viewport: { width, height },
      colorScheme: shot.dark ? "dark" : "light",
    });
    page.on("console", (message) => {
      if (message.type() === "error") console.error(`${name}: ${message.text()}`);
    });
    page.on("pageerror", (error) => console.error(`${name}: ${error.message}`));
    const core = await PageCore.start(shot.options);
    await shot.prepare?.(core);
    await core.connect(page);
    await page.addInitScript(
      `localStorage.setItem("nuvelo.settings.section", "${shot.section ?? "general"}")`,
    );
    await page.goto(server.url);
    await page.waitForTimeout(600);
    await shot.act?.(page, core);
    await page.waitForTimeout(400);
    await page.screenshot({ path: path.join(folder, `${name}.png`) });
    await writeFile(path.join(folder, `${name}.txt`), await page.locator("body").ariaSnapshot());
    await page.close();
    await core.close();
  }
} finally {
  await browser.close();
  await server.close();
}
