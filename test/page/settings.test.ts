import { expect, test } from "vitest";
import { bundleModules } from "./modules";
import { asked, core, given, openPage, page } from "./openPage";

/** Finding settings and changing them. */

const openSettings = () => page.getByRole("button", { name: "Settings" }).click();
const search = () => page.getByRole("searchbox", { name: "Search settings" });
const section = (name: string) => page.getByRole("button", { name, exact: true });

test("a search leads to a setting, which is highlighted and focused", async () => {
  await openPage();
  await openSettings();
  await search().fill("notif");
  const hits = page.getByRole("list", { name: "Matching settings" }).getByRole("button");
  expect((await hits.allInnerTexts()).slice(0, 4).map((text) => text.split("\n")[0])).toEqual([
    "Notify me about new mail in",
    "Notify when a tracked email is read or opened",
    "Desktop notifications for new mail",
    "Show sign-in codes in notifications",
  ]);
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  const flashing = page.locator(".setting-flash");
  await flashing.waitFor();
  expect(await flashing.getAttribute("data-setting")).toBe("trackingToasts");
  await page.locator('[data-setting="trackingToasts"] button:focus').waitFor();
  await page.reload();
  await openSettings();
  await page.getByRole("heading", { name: "Notifications" }).waitFor();
});

test("a setting that is scrolled to leaves the top of the window in its place, however long the sidebar is", async () => {
  await openPage({}, { width: 1280, height: 660 });
  for (const account of ["Napat Wongsa", "Riverside Studio"])
    await page.getByRole("button", { name: account, exact: true }).click();
  await openSettings();
  await search().fill("quit");
  await page.keyboard.press("Enter");
  await page.locator(".setting-flash").waitFor();
  await page.locator(".setting-flash").waitFor({ state: "detached" });
  expect((await page.getByRole("button", { name: "Compose" }).boundingBox())!.y).toBeGreaterThan(0);
});

test("a setting stays in view when the content above it loads later", async () => {
  await openPage({}, { width: 920, height: 600 });
  await openSettings();
  await search().fill("Crash reports and tele");
  await page.keyboard.press("Enter");
  await page.locator(".setting-flash").waitFor();
  const bottom = async () => {
    const box = (await page.locator('[data-setting="privacy"]').boundingBox())!;
    return box.y + box.height;
  };
  await expect.poll(bottom).toBeLessThanOrEqual(600);
});

test.each([
  ["read receipts", ["Read tracking on by default"]],
  ["Thème", ["Theme", "Glass"]],
  ["tray", ["Keep running in the background when I close the window"]],
  ["nothing like it", []],
])("a search for %s finds the matching settings", async (query, found) => {
  await openPage();
  await openSettings();
  await search().fill(query);
  const list = page.getByRole("list", { name: "Matching settings" });
  const texts = (await list.getByRole("button").allInnerTexts()).map((text) => text.split("\n")[0]);
  expect(texts).toEqual(found);
});

test("every setting that the search lists is on its page", async () => {
  const script = await bundleModules(["src/renderer/settings/search/searchSettings.ts"]);
  await openPage();
  const entries = await page.evaluate<{ id: string; section: string; feature?: string }[]>(
    `(() => { ${script}; return modules.SETTING_ENTRIES; })()`,
  );
  const listed = entries.filter(({ section, feature }) => section !== "plugins" && !feature);
  await openSettings();
  const sections = [...new Set(listed.map(({ section }) => section))];
  for (const [at, section] of sections.entries()) {
    await page.getByRole("navigation", { name: "Settings categories" }).getByRole("button").nth(at).click();
    for (const { id } of listed.filter((entry) => entry.section === section))
      await page.locator(`[data-setting="${id}"]`).first().waitFor();
  }
});

test("the arrow keys switch pages, and a narrow window lists them in a menu", async () => {
  await openPage();
  await openSettings();
  await section("General").focus();
  await page.keyboard.press("ArrowUp");
  await page.getByRole("heading", { name: "About" }).waitFor();
  await page.keyboard.press("Home");
  await page.getByRole("heading", { name: "General" }).waitFor();
  await page.setViewportSize({ width: 920, height: 600 });
  await page.getByRole("button", { name: "Settings categories: General" }).click();
  await page.getByRole("option", { name: "Rules" }).click();
  await page.getByRole("heading", { name: "Rules" }).waitFor();
});

test("leaving a field by clicking a switch saves both", async () => {
  await openPage();
  await openSettings();
  await section("Notifications").click();
  await page.getByRole("textbox", { name: "VIP senders" }).fill("Boss@Example.com\n\n ann@example.org ");
  await page.getByRole("switch", { name: "Only for VIP senders" }).click();
  const stored = () => core.program.store.getSettings().notifications;
  await expect.poll(stored).toMatchObject({ vipOnly: true, vips: ["boss@example.com", "ann@example.org"] });
  await expect.poll(() => page.getByRole("checkbox", { name: "Promotions" }).isDisabled()).toBe(true);
});

test("the window follows the transparency slider, and only the final value is saved", async () => {
  await openPage({ settings: { glass: true } }, {}, (started) => {
    started.answer("appearance:apply", () => ({ supported: true, osReducedTransparency: false }));
  });
  await openSettings();
  await section("Appearance").click();
  const slider = page.getByRole("slider", { name: "Transparency" });
  await page.clock.install();
  await page.clock.pauseAt(await page.evaluate(() => Date.now() + 1000));
  for (let level = 59; level >= 20; level -= 13) await slider.fill(String(level));
  expect(await page.evaluate("document.documentElement.style.getPropertyValue('--glass-t')")).toBe("0.2");
  expect(await asked("settings:set")).toEqual([]);
  await page.clock.resume();
  await expect.poll(() => given("settings:set")).toEqual([{ glassTransparency: 20 }]);
  await slider.fill("40");
  await section("General").click();
  await expect.poll(() => core.program.store.getSettings().glassTransparency).toBe(40);
});

test("the focus stays on the update controls during the check and the download", async () => {
  await openPage();
  let status = core.program.engine.security.updateStatus();
  for (const request of ["updateStatus", "updateCheck", "updateDownload"])
    core.answer(`security:${request}`, () => status);
  const become = (state: typeof status.state) => {
    status = { ...status, state, version: "1.2.0", auto: true };
    core.emit("update:status", status);
  };
  await openSettings();
  await section("Updates").click();
  const press = async (name: string) => {
    await section(name).focus();
    await page.keyboard.press("Enter");
  };
  const hasFocus = (name: string) => page.locator("button:focus", { hasText: name }).waitFor();
  await press("Check now");
  become("checking");
  await page.getByText("Checking…").waitFor();
  become("available");
  await hasFocus("Check now");
  await press("Download");
  become("downloading");
  await page
    .getByText(/^Downloading version/)
    .first()
    .waitFor();
  become("downloaded");
  await hasFocus("Restart now");
});

test("the chosen tabs stay visible when tabs are switched off", async () => {
  await openPage();
  await openSettings();
  await section("Inbox & labels").click();
  await page.getByRole("switch", { name: "Show tabs above the inbox" }).click();
  const social = page.getByRole("checkbox", { name: "Social" });
  await expect.poll(() => social.isDisabled()).toBe(true);
  expect(await social.getAttribute("aria-checked")).toBe("true");
});
