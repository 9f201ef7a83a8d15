import { setTimeout as pause } from "node:timers/promises";
import { CHECKPOINT_THREAD } from "../test/fixtures/checkpointThread";
import { TestEngine } from "../test/fixtures/engine";
import { eventually } from "../test/fixtures/eventually";
import { fillMaildir } from "../test/servers/fillMaildir";
import { startMailServers } from "../test/servers/mailServers";
import { LatencyRelay } from "./lib/latencyRelay";
import { percentile } from "./lib/percentile";
import { watched } from "./lib/watched";

const ROUND_TRIP_MS = 100;
const OPENED = 20;
const SETTLE_MS = 20_000;

/** Measures a search for words that only the texts of old mail contain, on a distant server without a full-text index. */
export async function run({ messages = 50_000 }: { messages?: number } = {}) {
  const servers = await startMailServers();
  const program = new TestEngine({ checkpointThread: CHECKPOINT_THREAD });
  const relay = await new LatencyRelay(servers.ports.imap, ROUND_TRIP_MS).start();
  try {
    const user = servers.addUser("large");
    // Three years of mail, of which the first sync fetches three months.
    fillMaildir(servers.maildir(user), messages, { minutesApart: 32 });
    program.engine.startAll();
    const account = await program.addAccount(servers, user, { imap: relay.port, timeoutMs: 600_000 });
    await eventually(() => program.engine.sorting.status().phase === "done", 600_000);
    const { messages: mail } = program.engine;
    const rows = mail.list({ accountId: account.id, role: "inbox", limit: 500 }).slice(-2 * OPENED);
    const openSome = async () => {
      const times: number[] = [];
      for (const { id } of rows.splice(0, OPENED)) {
        const start = performance.now();
        await mail.body(id);
        times.push(performance.now() - start);
      }
      return Math.round(percentile(times, 0.5));
    };
    // The first sync leaves some work behind.
    await pause(SETTLE_MS);
    const idleMs = await openSome();

    // Only the text of one message has this number, 30 % down the mailbox.
    const query = `letter ${Math.round(messages * 0.7) + 1}`;
    const start = performance.now();
    const stored = mail.search(query).length;
    const localMs = performance.now() - start;
    let firstMs = 0;
    program.listener = (name) => {
      if (name === "messages:found") firstMs ||= performance.now() - start;
    };
    const { seconds, stall } = await watched(async () => void (await mail.searchServers(query)));
    if (stored !== 0 || mail.search(query).length !== 1) throw new Error("The message wasn't found");
    const search = mail.searchServers(query);
    const busyMs = await openSome();
    await search;
    return {
      figures: {
        "what is stored here, ms": Math.round(localMs * 10) / 10,
        "the one old message, s": Math.round(firstMs / 100) / 10,
        "the whole mailbox, s": Math.round(seconds * 10) / 10,
        "longest stall of the event loop, ms": stall,
        "opening another message meanwhile, ms": busyMs,
      },
      beside: { "opening a message otherwise, ms": idleMs },
    };
  } finally {
    await program.close();
    relay.close();
    await servers.stop();
  }
}
