import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as pause } from "node:timers/promises";
import type { Account } from "../src/common/records/accounts";
import { eventually, TestEngine } from "../test/fixtures/engine";
import { fillMaildir } from "../test/servers/fillMaildir";
import { startMailServers } from "../test/servers/mailServers";

const ASK_EVERY_MS = 50;
const QUIET_ASKS = 40;
const LIMIT_MS = 10 * 60_000;

/** Whether the window still gets its list at once while a whole inbox is marked as read, here and on its server. */
export async function run({ messages = 50_000 }: { messages?: number } = {}) {
  const servers = await startMailServers();
  const program = new TestEngine();
  try {
    const user = servers.addUser("large");
    // All of it within the three months that the first sync brings.
    fillMaildir(servers.maildir(user), messages, { minutesApart: 2, allUnread: true });
    program.engine.startAll();
    const account = await program.addAccount(servers, user, { limitMs: LIMIT_MS });
    await eventually(() => program.engine.sorting.status().phase === "done", LIMIT_MS);
    const quiet = await askForList(program, (asked) => asked === QUIET_ASKS);

    const began = performance.now();
    let isOver = false;
    const marking = markAllRead(program, account).finally(() => {
      isOver = true;
    });
    const busy = await askForList(program, () => isOver);
    const { total, here, onServer } = await marking;
    const unread = program.store.findFolderByRole(account.id, "inbox")?.unreadCount;
    if (total !== messages || unread !== 0) throw new Error(`${unread} of ${total} messages stayed unread`);
    return {
      figures: {
        "list while marking all as read, p95 ms": busy.p95,
        "longest stall of the event loop, ms": busy.stall,
        [`marking ${messages} as read, s`]: round((here - began) / 1000),
        "until the server knows, s": round((onServer - began) / 1000),
      },
      beside: { "list with nothing else going on, p95 ms": quiet.p95 },
    };
  } finally {
    await program.close();
    await servers.stop();
  }
}

/** Ends when the server has heard of everything, and its echo is digested. */
async function markAllRead(program: TestEngine, { id }: Account) {
  const { engine, store } = program;
  const { token, total } = await engine.bulk.count({ kind: "role", role: "inbox" });
  await engine.bulk.run(token, { kind: "read" });
  await eventually(() => program.payloads("bulk:progress").at(-1)?.phase === "done", LIMIT_MS);
  const here = performance.now();
  await eventually(() => store.countOutbox(id) === 0, LIMIT_MS);
  const onServer = performance.now();
  await engine.sync.now();
  return { total, here, onServer };
}

/** Asks as the window does after each change, until `isOver`. */
async function askForList({ engine }: TestEngine, isOver: (asked: number) => boolean) {
  const stalls = monitorEventLoopDelay({ resolution: 1 });
  const times: number[] = [];
  stalls.enable();
  while (!isOver(times.length)) {
    const due = performance.now() + ASK_EVERY_MS;
    await pause(ASK_EVERY_MS);
    engine.messages.list({ role: "inbox" });
    // A request that comes in while the core is busy waits first.
    times.push(performance.now() - due);
  }
  stalls.disable();
  times.sort((one, other) => one - other);
  return { p95: round(times[Math.floor(times.length * 0.95)] ?? 0), stall: round(stalls.max / 1e6) };
}

const round = (value: number) => Math.round(value * 10) / 10;
