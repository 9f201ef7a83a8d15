import { spawn } from "node:child_process";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { MADE_UP_ACCOUNTS, MADE_UP_FOLDERS, madeUpMail } from "../bench/lib/madeUpMail";
import { finishMigration, migrateUserData } from "../src/core/files/legacyFolders";
import { MailDb } from "../src/core/mailDb";
import { type Encryptor, FileSecretStore } from "../src/core/secrets/secretStore";
import { isPlaintextSqlite } from "../src/core/store/encryption";
import { prepareMailDb } from "../src/core/store/startupCheck";
import { CHECKPOINT_THREAD } from "../test/fixtures/checkpointThread";
import { randomFrom } from "../test/fixtures/random";

const BATCH = 20;
const OLD_MAILS = 2000;
const FORMER_FILES = 400;
const COUNTER = "torture.written";

const protection: Encryptor = {
  available: () => true,
  encrypt: (text) => Buffer.from(text, "utf8").reverse(),
  decrypt: (bytes) => Buffer.from(bytes).reverse().toString("utf8"),
};

/** A kind of work that gets killed. */
interface Trial {
  /** Creates the template that each round starts from; called once. */
  make(template: string): void;
  /** Copies the template into the folder of a round. */
  place(template: string, folder: string): void;
  /** Runs in a process of its own and reports progress, until it is done or killed. */
  work(folder: string, report: (progress: number) => void): void;
  /** Restarts after the kill; throws if anything is lost. */
  check(folder: string, progress: number): void;
}

const copy = (from: string, to: string) => cpSync(from, to, { recursive: true });

const databaseIn = (folder: string) => join(folder, "data", "mail.sqlite");

/** Opens the database of a data folder as the program does at its start. */
function start(folder: string): MailDb {
  const path = databaseIn(folder);
  mkdirSync(dirname(path), { recursive: true });
  const secrets = new FileSecretStore(join(folder, "secrets"), protection);
  const opened = prepareMailDb({
    path,
    secrets,
    open: (key) => new MailDb(path, { key, checkpointThread: CHECKPOINT_THREAD }),
  });
  if (opened.recovered) throw new Error("the database was given up and moved aside");
  return opened.db;
}

function writeBatch(db: MailDb, from: number): void {
  db.transaction(() => {
    const mails = Array.from({ length: BATCH }, (_, n) => madeUpMail(from + n));
    db.upsertMessages(mails.map((mail) => mail.envelope));
    db.setKv(COUNTER, from + BATCH);
  });
}

function expectMails(db: MailDb, atLeast: number): void {
  const written = db.getKv(COUNTER, 0);
  const count = (table: string) => db.db.prepare(`SELECT COUNT(*) FROM ${table}`).pluck().get();
  const facts = {
    "quick check": db.db.pragma("quick_check", { simple: true }) === "ok",
    "every reported batch": written >= atLeast,
    "every message": count("messages") === written,
    "every full-text row": count("messages_fts") === written,
  };
  db.db.exec("INSERT INTO messages_fts (messages_fts) VALUES ('integrity-check')");
  for (const [what, holds] of Object.entries(facts)) if (!holds) throw new Error(`lost: ${what}`);
}

const writing: Trial = {
  make(template) {
    const db = start(template);
    for (const account of MADE_UP_ACCOUNTS) db.upsertAccount(account);
    db.upsertFolders(MADE_UP_FOLDERS);
    db.close();
  },
  // Continues with the data that the previous round left.
  place(template, folder) {
    if (!existsSync(folder)) copy(template, folder);
  },
  work(folder, report) {
    const db = start(folder);
    for (let written = db.getKv(COUNTER, 0); ; written += BATCH) {
      report(written);
      writeBatch(db, written);
    }
  },
  check(folder, progress) {
    const db = start(folder);
    expectMails(db, progress);
    db.close();
  },
};

const encrypting: Trial = {
  make(template) {
    const path = databaseIn(template);
    mkdirSync(dirname(path), { recursive: true });
    const db = new MailDb(path);
    for (const account of MADE_UP_ACCOUNTS) db.upsertAccount(account);
    db.upsertFolders(MADE_UP_FOLDERS);
    for (let written = 0; written < OLD_MAILS; written += BATCH) writeBatch(db, written);
    db.close();
  },
  place: copy,
  work(folder, report) {
    report(0);
    start(folder);
  },
  check(folder) {
    const db = start(folder);
    expectMails(db, OLD_MAILS);
    db.close();
    if (isPlaintextSqlite(databaseIn(folder))) throw new Error("still in plain text");
  },
};

const fileAt = (n: number) => join(`part${n % 20}`, `${n}.bin`);
const contentOf = (n: number) => String(n).repeat(1000);

function movingFrom(former: (folder: string) => string): Trial {
  const move = (folder: string): MailDb => {
    migrateUserData(former(folder), folder);
    const db = start(folder);
    if (finishMigration(folder) === "retry") throw new Error("the former folder stays");
    return db;
  };
  return {
    make(template) {
      encrypting.make(template);
      for (let n = 0; n < FORMER_FILES; n++) {
        mkdirSync(dirname(join(template, fileAt(n))), { recursive: true });
        writeFileSync(join(template, fileAt(n)), contentOf(n));
      }
    },
    place: (template, folder) => copy(template, former(folder)),
    work(folder, report) {
      report(0);
      move(folder);
    },
    check(folder) {
      // The killed process may have created a folder at the place where the old one has yet to be moved.
      if (existsSync(folder)) mkdirSync(join(folder, "part7"), { recursive: true });
      const db = move(folder);
      expectMails(db, OLD_MAILS);
      db.close();
      if (existsSync(former(folder))) throw new Error("the former folder is still there");
      for (let n = 0; n < FORMER_FILES; n++) {
        if (readFileSync(join(folder, fileAt(n)), "utf8") !== contentOf(n))
          throw new Error(`lost: file ${n}`);
      }
      if (readdirSync(folder).some((name) => name.endsWith(".partial")))
        throw new Error("half a copy is left");
    },
  };
}

/** An old data folder on another volume is copied, not renamed. */
const OTHER_VOLUME = "/dev/shm";
const onOtherVolume = (folder: string) => join(OTHER_VOLUME, folder.replaceAll("/", "_"));

const TRIALS: Record<string, Trial> = {
  writing,
  encrypting,
  moving: movingFrom((folder) => `${folder}-former`),
  ...(existsSync(OTHER_VOLUME) && { "moving between volumes": movingFrom(onOtherVolume) }),
};

/** The entry point of the process that gets killed. */
export function work(name: string, folder: string): void {
  TRIALS[name]?.work(folder, (progress) => writeSync(1, `${progress}\n`));
}

interface Outcome {
  progress: number;
  /** How long the work took; null when it was killed. */
  finishedMs: number | null;
}

function workUntilKilled(name: string, folder: string, killAfterMs: number): Promise<Outcome> {
  const script = "import(process.argv[1]).then(({ work }) => work(process.argv[2], process.argv[3]));";
  const child = spawn(process.execPath, ["-e", script, import.meta.url, name, folder], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  return new Promise((resolve, reject) => {
    let output = "";
    let began = 0;
    child.stdout.on("data", (data) => {
      if (output === "") {
        began = performance.now();
        setTimeout(() => child.kill("SIGKILL"), killAfterMs);
      }
      output += data;
    });
    child.on("error", reject);
    child.on("close", (code) => {
      if (code) return reject(new Error(`${name} failed by itself`));
      const progress = Number(output.split("\n").at(-2) ?? 0);
      resolve({ progress, finishedMs: code === 0 ? performance.now() - began : null });
    });
  });
}

/** Kills the program at random moments and checks that nothing is missing at the next start. */
export async function run({ rounds = 400, seed = Date.now() % 1_000_000 } = {}) {
  const random = randomFrom(seed);
  const root = mkdtempSync(join(tmpdir(), "store-torture-"));
  const trials = Object.entries(TRIALS);
  const spans = new Map<string, number>();
  let lost = 0;
  let interrupted = 0;
  const play = async (name: string, trial: Trial, folder: string, killAfterMs: number) => {
    trial.place(join(root, `${name}-template`), folder);
    const outcome = await workUntilKilled(name, folder, killAfterMs);
    trial.check(folder, outcome.progress);
    return outcome.finishedMs;
  };
  try {
    for (const [name, trial] of trials) {
      trial.make(join(root, `${name}-template`));
      const whole = await play(name, trial, join(root, `${name}-whole`), 5000);
      spans.set(name, whole ?? 500);
    }
    for (let round = 0; round < rounds; round++) {
      const [name, trial] = trials[round % trials.length] as [string, Trial];
      const folder = join(root, trial === writing ? name : `${name}-${round}`);
      try {
        const finished = await play(name, trial, folder, random() * (spans.get(name) ?? 0));
        if (finished === null) interrupted++;
      } catch (error) {
        lost++;
        console.error(`round ${round}, ${name}: ${(error as Error).message}`);
      }
      if (trial !== writing) rmSync(folder, { recursive: true, force: true });
    }
    return { rounds, lost, seed, interrupted };
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}
