import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as pause } from "node:timers/promises";
import type { Account } from "../src/common/records/accounts";
import type { BulkOp } from "../src/common/records/bulk";
import { CHECKPOINT_THREAD } from "../test/fixtures/checkpointThread";
import { TestEngine } from "../test/fixtures/engine";
import { eventually } from "../test/fixtures/eventually";
import { fillMaildir } from "../test/servers/fillMaildir";
import { startMailServers } from "../test/servers/mailServers";
import { percentile } from "./lib/percentile";

const POLL_MS = 50;
const QUIET_ASKS = 40;
const TIMEOUT_MS = 10 * 60_000;

/** Measures how fast the list loads during a bulk action on a whole inbox, locally and on the server. */
export async function run({ messages = 50_000 }: { messages?: number } = {}) {
  const servers = await startMailServers();
  const program = new TestEngine({ checkpointThread: CHECKPOINT_THREAD });
  try {
    const user = servers.addUser("large");
    // All messages fall within the three months that the first sync fetches.
    fillMaildir(servers.maildir(user), messages, { minutesApart: 2, allUnread: true });
    program.engine.startAll();
    const account = await program.addAccount(servers, user, { timeoutMs: TIMEOUT_MS });
    await eventually(() => program.engine.sorting.status().phase === "done", TIMEOUT_MS);
    const quiet = await askForList(program, (asked) => asked === QUIET_ASKS);

    const marking = await whileAsking(program, () => toWholeInbox(program, account, { kind: "read" }));
    const unread = program.store.findFolderByRole(account.id, "inbox")?.unreadCount;
    if (unread !== 0) throw new Error(`${unread} messages stayed unread`);
    const archiving = await whileAsking(program, () => toWholeInbox(program, account, { kind: "archive" }));
    const archived = program.store.findFolderByRole(account.id, "archive")?.totalCount;
    if (archived !== messages) throw new Error(`Only ${archived} messages were archived`);
    return {
      figures: {
        "list while marking all as read, p95 ms": marking.p95,
        "longest stall of the event loop, ms": marking.stall,
        [`marking ${messages} as read, s`]: marking.here,
        "until the server knows, s": marking.onServer,
        "list while archiving all, p95 ms": archiving.p95,
        "longest stall while archiving, ms": archiving.stall,
        [`archiving ${messages}, s`]: archiving.here,
        "until the server has archived them, s": archiving.onServer,
      },
      beside: { "list with nothing else going on, p95 ms": quiet.p95 },
    };
  } finally {
    await program.close();
    await servers.stop();
  }
}

/** Resolves when the server has all the changes and its notifications about them have been processed. */
async function toWholeInbox(program: TestEngine, { id }: Account, op: BulkOp) {
  const { engine, store } = program;
  const began = performance.now();
  const { token } = await engine.bulk.count({ kind: "role", role: "inbox" });
  const { jobId } = await engine.bulk.run(token, op);
  const isDone = () =>
    program.payloads("bulk:progress").some((job) => job.jobId === jobId && job.phase === "done");
  await eventually(isDone, TIMEOUT_MS);
  const here = performance.now();
  await eventually(() => store.countOutbox(id) === 0, TIMEOUT_MS);
  const onServer = performance.now();
  await engine.sync.now();
  return { here: round((here - began) / 1000), onServer: round((onServer - began) / 1000) };
}

async function whileAsking<T>(program: TestEngine, work: () => Promise<T>) {
  let isOver = false;
  const working = work().finally(() => {
    isOver = true;
  });
  const asked = await askForList(program, () => isOver);
  return { ...asked, ...(await working) };
}

/** Requests the list as the window does after each change, until `isOver`. */
async function askForList({ engine }: TestEngine, isOver: (asked: number) => boolean) {
  const stalls = monitorEventLoopDelay({ resolution: 1 });
  const times: number[] = [];
  stalls.enable();
  while (!isOver(times.length)) {
    const due = performance.now() + POLL_MS;
    await pause(POLL_MS);
    engine.messages.list({ role: "inbox" });
    // Includes the time that a request has to wait while the core is busy.
    times.push(performance.now() - due);
  }
  stalls.disable();
  return { p95: round(percentile(times, 0.95)), stall: round(stalls.max / 1e6) };
}

const round = (value: number) => Math.round(value * 10) / 10;
