import { randomBytes } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { startDisplay } from "../test/display";
import { pluginFrame } from "../test/plugins/pageFrames";
import { RunningProgram } from "../test/runProgram";
import { percentile } from "./lib/percentile";
import { watchTasks } from "./page/measures";

const MB = 1024 * 1024;
const LETTERS = 30;
/** No server listens here, so letters stay in the outbox. */
const NOWHERE = { host: "127.0.0.1", port: 9, secure: true };

/** Measures sending a letter through a plug-in, without plug-ins, and with the platform off. */
export async function run({ megabytes = 25 }: { megabytes?: number } = {}) {
  const display = await startDisplay();
  const folder = mkdtempSync(join(tmpdir(), "nuvelo-plugins-"));
  const start = async (name: string, plugins: string) => {
    const program = await RunningProgram.start({
      userData: join(folder, name),
      display: display.display,
      env: { NUVELOMAIL_PLUGINS: plugins, NUVELOMAIL_PLUGIN_REGISTRY_URL: "http://127.0.0.1:9" },
    });
    const login = { email: "me@example.test", password: "none", provider: "imap" } as const;
    const { id } = await program.ask("accounts", "add", { ...login, imap: NOWHERE, smtp: NOWHERE });
    await program.ask("settings", "set", { undoSendSeconds: 0, plugins: { developerMode: true } });
    return { program, accountId: id };
  };
  type Started = Awaited<ReturnType<typeof start>>;

  /** Measures the time until the letter is in the outbox. */
  async function send({ program, accountId }: Started, path?: string): Promise<number> {
    const draft = await program.ask("compose", "newDraft", accountId);
    draft.to = [{ name: "", email: "you@example.test" }];
    draft.tracking = { pixel: false, links: false, mdn: false };
    if (path) draft.attachments = [{ filename: "a.bin", mimeType: "application/octet-stream", path }];
    const began = performance.now();
    await program.ask("compose", "send", draft);
    return performance.now() - began;
  }

  const off = await start("off", "0");
  const on = await start("on", "1");
  try {
    const times: Record<"off" | "on", number[]> = { off: [], on: [] };
    for (let letter = -3; letter < LETTERS; letter++) {
      const [without, withPlatform] = [await send(off), await send(on)];
      if (letter < 0) continue;
      times.off.push(without);
      times.on.push(withPlatform);
    }

    const path = join(folder, "a.bin");
    // Base64 with line breaks makes it a little over a third larger.
    writeFileSync(path, randomBytes(Math.round((megabytes * MB * 54) / 74)));
    const plain = await send(on, path);
    const preview = await on.program.ask("plugins", "inspectFolder", resolve("test/plugins/mirror"));
    await on.program.ask("plugins", "install", preview!.token);
    await pluginFrame(on.program.page, "com.example.mirror");
    await on.program.page.evaluate(watchTasks);
    const mirrored = await send(on, path);
    const stall = await on.program.page.evaluate("longestTask()");
    return {
      figures: {
        [`${megabytes} MB through a plug-in, ms`]: Math.round(mirrored),
        "longest stall of the window meanwhile, ms": Math.round(stall as number),
        "a letter without plug-ins, median ms": Number(percentile(times.on, 0.5).toFixed(1)),
      },
      beside: {
        [`${megabytes} MB without one, ms`]: Math.round(plain),
        "a letter with the platform off, median ms": Number(percentile(times.off, 0.5).toFixed(1)),
      },
    };
  } finally {
    await on.program.stop();
    await off.program.stop();
    await display.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}
