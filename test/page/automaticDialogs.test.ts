import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, describe, expect, it, vi } from "vitest";
import { TestFeed } from "../fixtures/updateFeed";
import { type WebAnswer, WebService } from "../fixtures/webService";
import { asked, core, openPage, page } from "./openPage";

const services: { close(): void }[] = [];
afterEach(() => {
  for (const service of services.splice(0)) service.close();
});

async function serve(answer: WebService["answer"]): Promise<WebService> {
  const service = await new WebService(answer).start();
  services.push(service);
  return service;
}

const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
const dialog = () => page.getByRole("dialog");
const title = () => dialog().getByRole("heading").first().innerText();
const seen = (version: string) => ({ suppressed: false, install: "upgrade", seen: { version, ids: [] } });

/** Makes an update ready: its notice shows, but its prompt must not cover the mail yet. */
async function updateWaits(): Promise<void> {
  const status = core.program.engine.security.updateStatus();
  const prompt = { enabled: true, dismissed: null, requested: null };
  core.emit("update:status", { ...status, state: "downloaded", version: "2.0.0", prompt });
  await button("Restart to update").waitFor();
  await sleep(1200);
  expect(await dialog().count()).toBe(0);
}

describe("automatic dialogs", () => {
  it("appear one after the other: the introduction, an update, what's new", async () => {
    const feed = await new TestFeed().start();
    services.push(feed);
    feed.offer("99.0.0");
    const quit = vi.fn();
    const deps = { isTestDriven: false, makerServices: feed.makerServices, quit };
    await openPage({ deps }, {}, (program) => program.answer("whatsNew:status", () => seen("0.1.20")));
    await page.getByText("Welcome to Nuvelo Mail").waitFor();
    await core.program.engine.security.updateCheck();
    await page.getByText("Restart to update").waitFor();
    expect(await title()).toBe("See when your mail is read");
    for (let n = 0; n < 6; n++) await page.keyboard.press("ArrowRight");
    await button("Get started").click();
    expect(core.program.engine.intro.status().show).toBe(false);

    await page.getByText("Nuvelo Mail 99.0.0 is ready").waitFor();
    await page.keyboard.press("Escape");
    await page.getByText("What’s new in 0.1.21").waitFor();
    await page.keyboard.press("Enter");
    await dialog().waitFor({ state: "detached" });
    expect(await asked("whatsNew:save")).toMatchObject([[{ version: "0.1.21" }]]);
    expect(core.program.engine.security.updateStatus().prompt.dismissed).toBe("99.0.0");
  });

  it("wait while the user is typing", async () => {
    await openPage({}, {}, (program) => program.answer("whatsNew:status", () => seen("0.1.20")));
    await page.getByText("What’s new in 0.1.21").waitFor();
    await page.keyboard.press("Escape");
    await page.keyboard.press("/");
    await updateWaits();
    await page.keyboard.type("bill");
    await page
      .getByRole("navigation")
      .first()
      .click({ position: { x: 5, y: 5 } });
    await page.getByText("Nuvelo Mail 2.0.0 is ready").waitFor();
  });

  it("wait while the last change can be undone", async () => {
    await openPage({}, {}, (program) => program.answer("whatsNew:status", () => seen("0.1.21")));
    await page.locator("[data-id]").first().click();
    await page.keyboard.press("e");
    await button(/^Undo/).waitFor();
    await updateWaits();
    await button("Close").click();
    await page.getByText("Nuvelo Mail 2.0.0 is ready").waitFor();
  });
});

it("a restart sends pending letters only when the user agrees", async () => {
  const feed = await new TestFeed().start();
  services.push(feed);
  feed.offer("99.0.0");
  const quit = vi.fn();
  await openPage(
    {
      deps: { makerServices: feed.makerServices, quit, isTestDriven: false },
      accounts: 1,
      settings: { undoSendSeconds: 600 },
    },
    {},
    (program) => program.answer("intro:status", () => ({ show: false, variant: "welcome" })),
  );
  const { compose, security, accounts } = core.program.engine;
  const draft = await compose.newDraft((await accounts.list())[0]!.id);
  await compose.send({ ...draft, to: [{ name: "", email: "bob@example.org" }] });
  await security.updateCheck();
  await button("Restart now").click();
  await page.getByText("A message is still waiting to send.").waitFor();
  await button("Not now").click();
  expect(quit).not.toHaveBeenCalled();
  await button("Restart now").click();
  await button("Send and restart").click();
  await expect.poll(() => quit).toHaveBeenCalledOnce();
  expect(core.program.store.hasUnsentMail(draft.accountId)).toBe(true);
});

describe("a problem report", () => {
  it("sends what was shown, waits for the service, and can be retried", async () => {
    let answer: WebAnswer = { status: 503 };
    const service = await serve(() => answer);
    await openPage({ settings: { trackingServiceUrl: service.url } });
    await button("Settings").click();
    await page.getByRole("navigation", { name: "Settings" }).getByText("Feedback").click();
    await button("Report a problem").click();
    expect(await button("Send").isDisabled()).toBe(true);
    await page.keyboard.type("It broke");
    await page.getByRole("switch", { name: /diagnostic/ }).click();
    await button("See what’s included").click();
    const shown = await page.locator("pre").filter({ hasText: "Accounts: 2" }).textContent();
    await button("Send").click();
    const isOnline = await page.evaluate("navigator.onLine");
    await page
      .getByText(isOnline ? "The report service can’t be reached" : "You seem to be offline.")
      .waitFor();
    expect(service.calls.at(-1)!.body).toMatchObject({
      text: "It broke",
      diagnostics: shown,
      screenshot: null,
      email: null,
    });
    await button("Done").click();
    answer = { body: { number: "NM-7K3QXZ" } };
    await button("Try again").click();
    await page.getByText("Sent: NM-7K3QXZ").waitFor();
  });

  it("says what is wrong and keeps the text", async () => {
    await openPage();
    core.answer("reports:submit", () => ({ state: "error", code: "email" }));
    await button("Settings").click();
    await page.getByRole("navigation", { name: "Settings" }).getByText("Feedback").click();
    await button("Report a problem").click();
    await page.getByLabel("What happened?").fill("It broke");
    await button("Send").click();
    expect(await page.getByRole("alert").innerText()).toBe("That email address doesn’t look right.");
    expect(await page.getByLabel("What happened?").inputValue()).toBe("It broke");
  });
});

it("a feature that was requested before gets a vote", async () => {
  const existing = { id: "r1", title: "Dark icons", votes: 3, voted: false };
  const service = await serve(({ method, path }) => {
    if (path.endsWith("/vote"))
      return { body: { votes: method === "POST" ? 4 : 3, voted: method === "POST" } };
    return method === "POST" ? { status: 409, body: { existing } } : { body: { items: "none" } };
  });
  await openPage({ deps: { makerServices: { featureBoardUrl: service.url } as never } });
  await button("Feedback").click();
  await page.keyboard.type("ico");
  await button("Send request").click();
  await page.getByText("Describe the feature in a few words").waitFor();
  await page.keyboard.type("ns in the dark");
  await button("Send request").click();
  await page.getByText("This has already been requested.").waitFor();
  await button('Upvote "Dark icons" (3 votes)').click();
  await button('Remove your vote from "Dark icons" (4 votes)').click();
  await button('Upvote "Dark icons" (3 votes)').waitFor();
  service.close();
  await button('Upvote "Dark icons" (3 votes)').click();
  await page.getByText("Your vote could not be saved.").waitFor();
});
