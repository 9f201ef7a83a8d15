import { spawn } from "node:child_process";
import { mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { MailDb } from "../src/core/mailDb";
import { ImapSmtpProvider } from "../src/providers/imap/imapSmtpProvider";
import { AccountSyncWorker } from "../src/providers/imap/worker/accountSyncWorker";
import { CHECKPOINT_THREAD } from "../test/fixtures/checkpointThread";
import { eventually } from "../test/fixtures/eventually";
import { anAccount } from "../test/fixtures/records";
import { fillMaildir } from "../test/servers/fillMaildir";
import { MailServers, type MailUser, startMailServers } from "../test/servers/mailServers";
import { withClient } from "../test/servers/readMailbox";
import { LatencyRelay } from "./lib/latencyRelay";

const PASSES = 5;
const ARRIVALS = 10;
const PASS_EVERY_MS = 60_000;
const ROUND_TRIP_MS = 60;
const MB = 1024 * 1024;

/** The resources that one mailbox uses. */
interface Costs {
  bytesPerPass: number;
  requestsPerPass: number;
  cpuMsPerNewMail: number;
  percentSyncing: number;
  peakMemoryMb: number;
  largestLogMb: number;
  logAtRestMb: number;
}

/** Measures how costs grow: a small and a large mailbox, then few and many folders on a distant server. */
export async function run({
  messages = 100_000,
  folders = 200,
}: {
  messages?: number;
  folders?: number;
} = {}) {
  const servers = await startMailServers({ compresses: true });
  try {
    const figures: Record<string, number> = {};
    const measureBoth = async (
      unit: string,
      sizes: [number, number],
      make: (size: number) => Promise<Costs>,
    ) => {
      for (const size of sizes) {
        const costs = await make(size);
        for (const [name, value] of Object.entries(costs)) figures[`${name}, ${size} ${unit}`] = value;
      }
    };
    await measureBoth("messages", [1000, messages], async (count) => {
      const user = servers.addUser(`messages-${count}`);
      fillMaildir(servers.maildir(user), count, { minutesApart: 1 });
      return measure(servers, user, 0);
    });
    await measureBoth("folders", [5, folders], async (count) => {
      const user = servers.addUser(`folders-${count}`);
      await withClient(servers, user, async (client) => {
        // Five folders besides the inbox exist from the start.
        for (let n = 5; n < count; n++) await client.mailboxCreate(`Folder ${n}`);
      });
      return measure(servers, user, ROUND_TRIP_MS);
    });
    return { figures };
  } finally {
    await servers.stop();
  }
}

/** Runs in a separate process, so that its memory and CPU time are the worker's alone. */
function measure(servers: MailServers, user: MailUser, roundTripMs: number): Promise<Costs> {
  const script = "import(process.argv[1]).then(({ work }) => work(JSON.parse(process.argv[2])));";
  const job = JSON.stringify({ info: servers.info, user, roundTripMs });
  const child = spawn(process.execPath, [...process.execArgv, "-e", script, import.meta.url, job], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  return new Promise((resolve, reject) => {
    let output = "";
    child.stdout.on("data", (data) => {
      output += data;
    });
    child.on("close", (code) =>
      code ? reject(new Error("A measurement failed")) : resolve(JSON.parse(output)),
    );
  });
}

interface Job {
  info: ConstructorParameters<typeof MailServers>[0];
  user: MailUser;
  roundTripMs: number;
}

/** The entry point of that process. */
export async function work({ info, user, roundTripMs }: Job): Promise<void> {
  const servers = new MailServers(info);
  const folder = mkdtempSync(join(tmpdir(), "growth-"));
  const path = join(folder, "mail.db");
  const db = new MailDb(path, { key: "0123456789abcdef".repeat(4), checkpointThread: CHECKPOINT_THREAD });
  db.upsertAccount(anAccount("me", { email: user.email }));
  const { host, ports } = servers;
  const relay = await new LatencyRelay(ports.imap, roundTripMs).start();
  const provider = new ImapSmtpProvider(
    { host, port: relay.port, secure: false },
    { host, port: ports.submission, secure: false },
    { kind: "password", user: user.email, password: user.password },
  );
  const worker = new AccountSyncWorker(
    db,
    { id: "me" },
    provider,
    {},
    {
      prefetchBodies: 25,
      pollIntervalMs: PASS_EVERY_MS,
      saveAttachment: () => "",
    },
  );
  const logMb = () => (statSync(`${path}-wal`, { throwIfNoEntry: false })?.size ?? 0) / MB;
  let [largestLogMb, peakMemoryMb] = [0, 0];
  const watch = setInterval(() => {
    largestLogMb = Math.max(largestLogMb, logMb());
    peakMemoryMb = Math.max(peakMemoryMb, process.memoryUsage.rss() / MB);
  }, 20);
  await worker.syncNow();
  clearInterval(watch);
  // The next pass follows within a minute and records its time.
  await worker.syncNow();
  // The newest bodies are downloaded beside the passes, and would count as part of the next one.
  await eventually(() => db.listMessages({ role: "inbox", limit: 25 }).every(({ bodyCached }) => bodyCached));

  const before = { bytes: relay.bytes, requests: relay.requests, at: performance.now() };
  for (let pass = 0; pass < PASSES; pass++) await worker.syncNow();
  const passMs = (performance.now() - before.at) / PASSES;
  const { bytes, requests } = relay;
  await pause(500);

  const cpu = process.cpuUsage();
  for (let n = 0; n < ARRIVALS; n++) {
    await servers.deliver(user, `Subject: new ${n}\r\nMessage-ID: <new-${n}@x>\r\n\r\nHello\r\n`);
    await worker.syncFolderById(db.findFolderByRole("me", "inbox")!.id);
  }
  const { user: inUser, system } = process.cpuUsage(cpu);
  // An idle worker still runs a pass every minute.
  await pause(500);
  await worker.syncNow();
  const costs: Costs = {
    bytesPerPass: Math.round((bytes - before.bytes) / PASSES),
    requestsPerPass: (requests - before.requests) / PASSES,
    cpuMsPerNewMail: Math.round((inUser + system) / 1000 / ARRIVALS),
    percentSyncing: Math.round((passMs / PASS_EVERY_MS) * 1000) / 10,
    peakMemoryMb: Math.round(peakMemoryMb),
    largestLogMb: Math.round(largestLogMb),
    logAtRestMb: Math.round(logMb() * 10) / 10,
  };
  await worker.stop();
  relay.close();
  db.close();
  rmSync(folder, { recursive: true, force: true });
  process.stdout.write(JSON.stringify(costs));
}
