import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { createSharedPrefixIdGenerator } from "../src/core/ids";
import { MailDb } from "../src/core/mailDb";
import { CHECKPOINT_THREAD } from "../test/fixtures/checkpointThread";
import {
  asRfc822,
  MADE_UP_ACCOUNTS,
  MADE_UP_FOLDERS,
  type MadeUpMail,
  madeUpMail,
  person,
  word,
} from "./lib/madeUpMail";
import { percentile } from "./lib/percentile";

const BATCH = 500;
const PEOPLE = 50_000;
const SEARCHES = 60;

interface Options {
  messages?: number;
  /** How many of the messages notmuch indexes too; all of them would take it minutes. */
  compared?: number;
}

type Figures = Record<string, number>;

/** Measures how long the store blocks the window, with a large encrypted database. */
export async function run({ messages = 200_000, compared = 50_000 }: Options = {}) {
  const folder = mkdtempSync(join(tmpdir(), "store-bench-"));
  const db = new MailDb(join(folder, "mail.sqlite"), {
    key: "5a".repeat(32),
    checkpointThread: CHECKPOINT_THREAD,
  });
  // The store's own thread doesn't keep the process alive.
  const alive = setInterval(() => {}, 1000);
  try {
    for (const account of MADE_UP_ACCOUNTS) db.upsertAccount(account);
    db.upsertFolders(MADE_UP_FOLDERS);
    db.transaction(() => {
      for (let n = 0; n < PEOPLE; n++) db.book.noteSent(person(n), 1 + (n % 7));
    });
    const size = `${compared} mails`;
    const indexing = await fill(db, 0, compared);
    const searching = await timed(SEARCHES, (n) => db.search(typed(n)));
    const beside = notmuch(join(folder, "notmuch"), compared, size);
    await fill(db, compared, messages);
    await pause(2000);

    const figures: Figures = { [`index ${size}, s`]: indexing };
    const add = (name: string, { median, worst }: Timing) => {
      figures[`${name}, ms`] = median;
      figures[`${name}, worst ms`] = worst;
    };
    add(`search ${size}`, searching);
    const folderOf = (n: number) => MADE_UP_FOLDERS[n % MADE_UP_FOLDERS.length]?.id;
    add("inbox page", await timed(200, () => db.listMessages({ role: "inbox" })));
    add("folder page", await timed(200, (n) => db.listMessages({ folderId: folderOf(n) })));
    add("search", await timed(SEARCHES, (n) => db.search(typed(n))));
    add("address suggestion", await timed(200, (n) => db.suggestContacts(typed(n))));
    add("store 500 envelopes", await storing(db, messages));
    return { figures, beside };
  } finally {
    clearInterval(alive);
    db.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** The text of a search field during typing: the first two to five letters of a word. */
const typed = (n: number) => word((n * 7919) % 30_000).slice(0, 2 + (n % 4));

/** Messages with ids like those that a sync assigns. */
function batchFrom(start: number): MadeUpMail[] {
  const nextId = createSharedPrefixIdGenerator();
  return Array.from({ length: BATCH }, (_, n) => {
    const mail = madeUpMail(start + n);
    return { ...mail, envelope: { ...mail.envelope, id: nextId() } };
  });
}

/** Stores messages with their bodies; returns the seconds it took. */
async function fill(db: MailDb, from: number, to: number): Promise<number> {
  let spent = 0;
  for (let start = from; start < to; start += BATCH) {
    const mails = batchFrom(start);
    await db.waitForWriteTurn();
    const began = performance.now();
    db.upsertMessages(mails.map((mail) => mail.envelope));
    db.transaction(() => {
      for (const mail of mails) storeBody(db, mail);
    });
    spent += performance.now() - began;
  }
  return round(spent / 1000);
}

function storeBody(db: MailDb, { envelope, text }: MadeUpMail): void {
  db.setBody({
    messageId: envelope.id,
    text,
    html: null,
    headers: envelope.categoryHints?.headers ?? {},
    auth: { spf: "pass", dkim: "pass", dmarc: "pass" },
  });
}

/** Stores new envelopes as a sync does: one batch, then a pause for the network. */
async function storing(db: MailDb, from: number): Promise<Timing> {
  await db.cats.warmUp();
  const batches = Array.from({ length: 20 }, (_, n) =>
    batchFrom(from + n * BATCH).map((mail) => mail.envelope),
  );
  return timed(batches.length, (n) => db.upsertMessages(batches[n] ?? []), 400);
}

interface Timing {
  median: number;
  worst: number;
}

async function timed(times: number, work: (n: number) => unknown, restMs = 0): Promise<Timing> {
  const taken: number[] = [];
  for (let n = 0; n < times; n++) {
    const began = performance.now();
    work(n);
    taken.push(performance.now() - began);
    await pause(restMs);
  }
  return spread(taken);
}

function spread(times: number[]): Timing {
  return { median: round(percentile(times, 0.5)), worst: round(percentile(times, 1)) };
}

const round = (value: number) => Number(value.toPrecision(3));

/** Runs the same messages and searches through a widely used mail indexer. Its times include process start-up. */
function notmuch(folder: string, mails: number, size: string): Figures | { notmuch: string } {
  const config = join(folder, "config");
  const box = join(folder, "mail");
  mkdirSync(box, { recursive: true });
  writeFileSync(
    config,
    `[database]\npath=${box}\n[user]\nname=Me\nprimary_email=me@example.org\n[new]\ntags=inbox\n`,
  );
  const call = (...words: string[]) => {
    const began = performance.now();
    const result = spawnSync("notmuch", words, { env: { ...process.env, NOTMUCH_CONFIG: config } });
    if (result.error) return null;
    if (result.status !== 0) throw new Error(`notmuch ${words[0]}: ${result.stderr}`);
    return performance.now() - began;
  };
  if (call("--version") === null) return { notmuch: "not installed" };
  for (let n = 0; n < mails; n++) writeFileSync(join(box, `${n}.eml`), asRfc822(madeUpMail(n)));
  const indexing = call("new", "--quiet") ?? 0;
  const searches = Array.from(
    { length: SEARCHES },
    (_, n) => call("search", "--limit=100", "--output=messages", `${typed(n)}*`) ?? 0,
  );
  const { median, worst } = spread(searches);
  return {
    [`notmuch index ${size}, s`]: round(indexing / 1000),
    [`notmuch search ${size}, ms`]: median,
    [`notmuch search ${size}, worst ms`]: worst,
  };
}
