import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { MailDb } from "../src/core/mailDb";
import { threadedMailReader } from "../src/core/mime/threadedMailReader";
import { HINT_FIELDS } from "../src/providers/imap/envelopes";
import { ImapSmtpProvider } from "../src/providers/imap/imapSmtpProvider";
import { AccountSyncWorker } from "../src/providers/imap/worker/accountSyncWorker";
import { CHECKPOINT_THREAD } from "../test/fixtures/checkpointThread";
import { eventually } from "../test/fixtures/eventually";
import { anAccount } from "../test/fixtures/records";
import { fillMaildir } from "../test/servers/fillMaildir";
import { type MailServers, type MailUser, startMailServers } from "../test/servers/mailServers";

const POLL_MS = 50;

/** Measures the first sync of a large mailbox and a pass without changes, against a bare FETCH and mbsync. */
export async function run({ messages = 20_000 }: { messages?: number } = {}) {
  const servers = await startMailServers();
  const folder = mkdtempSync(join(tmpdir(), "sync-bench-"));
  try {
    const user = servers.addUser("large");
    fillMaildir(servers.maildir(user), messages);
    // The server builds its indexes on first access, which should not count against any client.
    await bareFetch(servers, user);
    const bareFetchMs = await bareFetch(servers, user);
    const figures = await ourSync(servers, user, folder, messages);
    return { figures, beside: { bareFetchMs, ...mbsync(servers, user, folder) } };
  } finally {
    await servers.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}

async function ourSync({ host, ports }: MailServers, user: MailUser, folder: string, messages: number) {
  const db = new MailDb(join(folder, "mail.db"), {
    key: "0123456789abcdef".repeat(4),
    checkpointThread: CHECKPOINT_THREAD,
  });
  db.upsertAccount(anAccount("me", { email: user.email }));
  const provider = new ImapSmtpProvider(
    { host, port: ports.imap, secure: false },
    { host, port: ports.submission, secure: false },
    { kind: "password", user: user.email, password: user.password },
    threadedMailReader(join(process.cwd(), "dist", "core", "mailReaderThread.mjs")),
  );
  const start = performance.now();
  let firstShownMs = 0;
  let allStoredMs = 0;
  const onMessagesChanged = (_: string, folderId: string) => {
    const inbox = db.getFolder(folderId);
    if (inbox?.role !== "inbox") return;
    firstShownMs ||= performance.now() - start;
    if (inbox.totalCount === messages) allStoredMs ||= performance.now() - start;
  };
  const worker = new AccountSyncWorker(
    db,
    { id: "me" },
    provider,
    { onMessagesChanged },
    {
      prefetchBodies: 25,
      pollIntervalMs: 60_000,
      saveAttachment: () => "",
    },
  );
  // As the window does after each change.
  const asking = setInterval(() => db.listMessages({ role: "inbox" }), POLL_MS);
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  await worker.syncNow();
  const firstPassMs = performance.now() - start;
  const stored = db.findFolderByRole("me", "inbox")?.totalCount;
  if (stored !== messages) throw new Error(`Only ${stored} of ${messages} messages were stored`);
  if (db.search("harbour", { limit: 5 }).length !== 5) throw new Error("The mail can't be found");

  // The newest bodies are downloaded beside the passes, and would count as part of the next one.
  await eventually(() => db.listMessages({ role: "inbox", limit: 25 }).every(({ bodyCached }) => bodyCached));
  const again = performance.now();
  await worker.syncNow();
  const noChangeMs = performance.now() - again;
  delays.disable();
  clearInterval(asking);
  await worker.stop();
  db.close();
  return {
    firstShownMs: Math.round(firstShownMs),
    allStoredMs: Math.round(allStoredMs),
    firstPassMs: Math.round(firstPassMs),
    noChangeMs: Math.round(noChangeMs),
    longestStallMs: Math.round(delays.max / 1e6),
  };
}

/** Reads the same data over a bare socket and discards it. */
function bareFetch({ host, ports }: MailServers, { email, password }: MailUser): Promise<number> {
  const fields = HINT_FIELDS.concat("in-reply-to", "references").join(" ");
  const items = `UID ENVELOPE FLAGS RFC822.SIZE BODYSTRUCTURE INTERNALDATE BODY.PEEK[HEADER.FIELDS (${fields})]`;
  const commands = [`LOGIN ${email} ${password}`, "SELECT INBOX", `UID FETCH 1:* (${items})`, "LOGOUT"];
  const start = performance.now();
  return new Promise((resolve, reject) => {
    let next = 0;
    let end = "";
    const socket = connect(ports.imap, host);
    const say = () => socket.write(`t${next} ${commands[next++]}\r\n`);
    socket.once("connect", say);
    socket.on("data", (data) => {
      end = (end + data.toString("latin1", Math.max(0, data.length - 2000))).slice(-2000);
      if (!new RegExp(`(^|\r\n)t${next - 1} OK [^\r\n]*\r\n$`).test(end)) return;
      end = "";
      if (next < commands.length) say();
    });
    socket.once("error", reject);
    socket.once("close", () => resolve(Math.round(performance.now() - start)));
  });
}

function mbsync({ host, ports }: MailServers, { email, password }: MailUser, folder: string) {
  const local = join(folder, "mbsync");
  mkdirSync(local);
  const config = join(folder, "mbsyncrc");
  writeFileSync(
    config,
    `IMAPAccount a
Host ${host}
Port ${ports.imap}
User ${email}
Pass ${password}
SSLType None

IMAPStore far
Account a

MaildirStore near
Path ${local}/
Inbox ${local}/INBOX
SubFolders Verbatim

Channel all
Far :far:
Near :near:
Patterns *
Create Near
Sync Pull
SyncState *
`,
  );
  const time = () => {
    const start = performance.now();
    execFileSync("mbsync", ["-q", "-c", config, "all"], { stdio: "pipe" });
    return Math.round(performance.now() - start);
  };
  return { mbsyncFirstMs: time(), mbsyncNoChangeMs: time() };
}
