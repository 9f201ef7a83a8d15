import { expect, test } from "vitest";
import { AiModelStub } from "../../../test/fixtures/aiModel";
import { TestEngine } from "../../../test/fixtures/engine";
import { eventually } from "../../../test/fixtures/eventually";
import { mailServers } from "../../../test/servers/mailServers";
import { appendMessage } from "../../../test/servers/readMailbox";

test("the style of a new account is learned from sent mail that was never opened", async () => {
  const servers = mailServers();
  const user = servers.addUser();
  for (let i = 0; i < 5; i++) {
    const head = `From: ${user.email}\r\nSubject: Flowers ${i}\r\nDate: ${new Date().toUTCString()}`;
    const text = "Hi Ann, thanks a lot for the flowers, they are lovely!";
    await appendMessage(servers, user, "Sent", `${head}\r\n\r\n${text}\r\n`);
  }
  const model = await new AiModelStub(() => ({ profile: "Warm." })).start();
  const program = new TestEngine();
  try {
    program.engine.startAll();
    const account = await program.addAccount(servers, user);
    const { ai } = program.store.getSettings();
    program.engine.settings.set({ ai: { ...ai, ...model.preferences, writingStyle: true } });
    await eventually(() => program.list(account, "sent").length === 5);
    expect(await program.engine.ai.styleBuild(account.id)).toMatchObject({ profile: "Warm.", samples: 5 });
  } finally {
    await program.close();
    model.close();
  }
});
