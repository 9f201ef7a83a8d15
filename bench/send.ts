import { randomBytes } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import type { Draft } from "../src/common/records/drafts";
import { CHECKPOINT_THREAD } from "../test/fixtures/checkpointThread";
import { TestEngine } from "../test/fixtures/engine";
import { eventually } from "../test/fixtures/eventually";
import { startMailServers } from "../test/servers/mailServers";

const MB = 1024 * 1024;
const RECIPIENTS = 3;

/** Measures whether the core stays responsive while it sends a large tracked message, one copy per recipient. */
export async function run({ megabytes = 10 }: { megabytes?: number } = {}) {
  const servers = await startMailServers();
  const program = new TestEngine({ checkpointThread: CHECKPOINT_THREAD });
  try {
    // Pretend that the tracking service has answered: only then does each recipient get a separate letter.
    program.secrets.set("tracking.apiKey", "key");
    program.engine.startAll();
    const user = servers.addUser("writer");
    const account = await program.addAccount(servers, user);
    const { compose } = program.engine;
    const path = join(program.folder, "plans.bin");
    writeFileSync(path, randomBytes(megabytes * MB));
    const empty = compose.newDraft(account.id);
    const draft: Draft = {
      ...empty,
      to: Array.from({ length: RECIPIENTS }, (_, n) => ({ name: "", email: `reader${n}@example.test` })),
      subject: "Large",
      html: "<p>The plans</p>",
      text: "The plans",
      tracking: { ...empty.tracking, pixel: true },
      attachments: [{ filename: "plans.bin", mimeType: "application/octet-stream", path }],
    };
    const stalls = monitorEventLoopDelay({ resolution: 1 });
    stalls.enable();
    const began = performance.now();
    await compose.send(draft);
    const queued = performance.now();
    const copies = program.store.listOutbox(account.id).filter(({ kind }) => kind === "send").length;
    if (copies !== RECIPIENTS) throw new Error(`${copies} copies are queued`);
    const queueing = Math.round(stalls.max / 1e6);
    stalls.reset();
    await eventually(() => program.store.countOutbox(account.id) === 0, 60_000);
    stalls.disable();
    return {
      figures: {
        "longest stall while it is built and queued, ms": queueing,
        "longest stall while it leaves, ms": Math.round(stalls.max / 1e6),
        "until it is queued, ms": Math.round(queued - began),
        "until all have it, ms": Math.round(performance.now() - began),
      },
    };
  } finally {
    await program.close();
    await servers.stop();
  }
}
