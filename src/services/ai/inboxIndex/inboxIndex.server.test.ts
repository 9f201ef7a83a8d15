import { expect, test } from "vitest";
import { TestEngine } from "../../../../test/fixtures/engine";
import { eventually } from "../../../../test/fixtures/eventually";
import { WebService } from "../../../../test/fixtures/webService";
import { fillMaildir } from "../../../../test/servers/fillMaildir";
import { mailServers } from "../../../../test/servers/mailServers";
import { DAY_MS } from "../../../common/time";

const LETTERS = 60;

test("indexes the whole mailbox, including unopened mail, and resumes after a restart", async () => {
  const servers = mailServers();
  const user = servers.addUser();
  fillMaildir(servers.maildir(user), LETTERS);
  const old = new Date(Date.now() - 30 * DAY_MS).toUTCString();
  const head = `From: a@example.net\r\nTo: ${user.email}\r\nDate: ${old}\r\nSubject: Large\r\n\r\n`;
  await servers.deliver(user, head + "long line\r\n".repeat(30_000));

  const texts: string[] = [];
  const service = await new WebService(({ body }) => {
    const { input } = body as { input: string[] };
    texts.push(...input);
    return { body: { data: input.map((_, index) => ({ index, embedding: [1, index] })) } };
  }).start();
  let program = new TestEngine();
  try {
    program.engine.startAll();
    const account = await program.addAccount(servers, user);
    const { ai } = program.store.getSettings();
    const byok = { ...ai.byok, provider: "custom", baseUrl: service.url, embedModel: "e" } as const;
    program.engine.settings.set({
      ai: { ...ai, mode: "byok", byok, index: { enabled: true, accounts: {} } },
    });
    const letters = () => program.list(account, "inbox");
    await eventually(() => letters().length === LETTERS + 1);
    expect(letters().filter(({ bodyCached }) => bodyCached).length).toBeLessThan(LETTERS);

    await program.engine.ai.indexStart();
    await eventually(async () => (await program.engine.ai.indexStatus()).done >= 16);
    const { folder } = program;
    await program.quit();
    const before = texts.length;

    program = new TestEngine({ folder });
    program.engine.startAll();
    await eventually(() => program.context.workers.size > 0);
    await program.engine.ai.indexStart();
    const status = await eventually(async () => {
      const now = await program.engine.ai.indexStatus();
      return !now.running && now;
    });
    expect(status).toMatchObject({ done: LETTERS + 1, total: LETTERS + 1, error: null });
    // Only the batch that was interrupted by quitting was requested twice.
    expect(texts.length - before).toBeLessThanOrEqual(LETTERS + 1 - 16);
    expect(texts.filter((text) => /letter number \d+/.test(text)).length).toBeGreaterThanOrEqual(LETTERS);
    expect(texts.filter((text) => text.includes("long line"))).toEqual([]);
    expect(letters().find(({ subject }) => subject === "Large")).toMatchObject({ bodyCached: false });
  } finally {
    await program.close();
    service.close();
  }
});
