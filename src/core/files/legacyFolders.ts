import {
  appendFileSync,
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { flushFile, writeFileDurable } from "./durable";

const MAIL_DB = join("data", "mail.sqlite");
const MIGRATION_MARKER = ".nuvelo-migration.json";
const SET_ASIDE = ".before-migration";
const PARTIAL = ".partial";
const MIGRATION_LOG = "nuvelo-mail-migrate.log";
const LOCK_FILE = "lockfile";
/** Files that are never moved: the locks of a running instance, and our own marker. */
const SKIP = new Set([LOCK_FILE, "SingletonLock", "SingletonCookie", "SingletonSocket", MIGRATION_MARKER]);

interface MigrationMarker {
  state: "moving" | "done";
  from: string;
  /** When the first attempt began. */
  at: string;
  /** The former folder is gone. */
  cleaned?: boolean;
}

/** `fresh`: there was nothing to move; `both`: each folder has a mailbox, so neither was touched. */
type MigrationResult = "fresh" | "already" | "both" | "busy" | "migrated";

/**
 * Moves the former product's data folder into ours. It can be interrupted at any point: the marker tells the
 * next start to resume, and the former folder stays until the moved database has opened.
 */
export function migrateUserData(legacy: string, current: string): MigrationResult {
  const hasDb = (folder: string) => existsSync(join(folder, MAIL_DB));
  if (isLinkToCurrentOrNothing(legacy, current)) return hasDb(current) ? "already" : "fresh";

  const marker = readMarker(current);
  const resuming = marker?.state === "moving";
  if (!resuming) {
    if (hasDb(current)) return !marker && hasDb(legacy) ? "both" : "already";
    if (!hasDb(legacy)) return "fresh";
  }
  if (!existsSync(legacy)) {
    writeMarker(current, { ...(marker as MigrationMarker), state: "done" });
    return "migrated";
  }
  if (inUse(legacy)) return "busy";

  mkdirSync(current, { recursive: true });
  if (!resuming) setAllAside(current);
  const at = marker?.at ?? new Date().toISOString();
  writeMarker(current, { state: "moving", from: legacy, at });
  for (const name of entriesOf(legacy)) if (!name.endsWith(PARTIAL)) moveEntry(legacy, current, name);
  writeMarker(current, { state: "done", from: legacy, at });
  return "migrated";
}

const entriesOf = (folder: string) => readdirSync(folder).filter((name) => !SKIP.has(name));

function moveEntry(legacy: string, current: string, name: string): void {
  const source = join(legacy, name);
  const target = join(current, name);
  const partial = target + PARTIAL;
  rmSync(partial, { recursive: true, force: true });
  // The failed start may have created an entry with the same name; the one from the former folder wins.
  if (entryExists(target)) setAside(current, name);
  try {
    renameSync(source, target);
  } catch {
    // Another volume: copy to a temporary name, which is discarded if the copy is interrupted.
    cpSync(source, partial, { recursive: true, force: true, verbatimSymlinks: true });
    flushTree(partial);
    renameSync(partial, target);
  }
}

/** The originals are deleted soon, so the copies must survive a power cut. */
function flushTree(path: string): void {
  const status = lstatSync(path);
  if (status.isDirectory()) {
    for (const name of readdirSync(path)) flushTree(join(path, name));
  } else if (status.isFile()) {
    try {
      flushFile(path);
    } catch {
      // A write-protected file; the system will flush it later anyway.
    }
  }
}

function setAllAside(folder: string): void {
  for (const name of entriesOf(folder)) if (name !== SET_ASIDE) setAside(folder, name);
}

function setAside(folder: string, name: string): void {
  const aside = join(folder, SET_ASIDE);
  mkdirSync(aside, { recursive: true });
  let target = join(aside, name);
  for (let n = 2; entryExists(target); n++) target = join(aside, `${name}.${n}`);
  renameSync(join(folder, name), target);
}

/** Moves the former product's folder of local AI files, unless ours exists already. False if it wasn't moved. */
export function migrateLocalFolder(legacy: string, current: string): boolean {
  if (existsSync(current) || !existsSync(legacy)) return false;
  try {
    renameSync(legacy, current);
    return true;
  } catch {
    return false;
  }
}

/** Removes the former folder of a finished move. Call it only after the moved database has opened. */
export function finishMigration(current: string): "nothing" | "cleaned" | "retry" {
  const marker = readMarker(current);
  if (marker?.state !== "done" || marker.cleaned) return "nothing";
  try {
    // Of links, this removes only the links themselves.
    rmSync(marker.from, { recursive: true, force: true });
    writeMarker(current, { ...marker, cleaned: true });
    return "cleaned";
  } catch {
    return "retry";
  }
}

export function logMigration(text: string): void {
  try {
    appendFileSync(join(tmpdir(), MIGRATION_LOG), `[app ${new Date().toISOString()}] ${text}\r\n`);
  } catch {
    // The log helps support; the move itself must not depend on it.
  }
}

/** The former folder is only a link to the current one, or its target is gone. */
function isLinkToCurrentOrNothing(legacy: string, current: string): boolean {
  if (!lstatSync(legacy, { throwIfNoEntry: false })?.isSymbolicLink()) return false;
  try {
    const target = realpathSync(legacy).toLowerCase();
    return existsSync(current) && target === realpathSync(current).toLowerCase();
  } catch {
    return true;
  }
}

/** A running instance holds its lock file so that it can't be deleted; one left by a crash is deleted here. */
function inUse(folder: string): boolean {
  try {
    rmSync(join(folder, LOCK_FILE), { force: true });
    return false;
  } catch {
    return true;
  }
}

/** Also true for a link whose target is gone. */
const entryExists = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined;

function readMarker(folder: string): MigrationMarker | null {
  try {
    return JSON.parse(readFileSync(join(folder, MIGRATION_MARKER), "utf8")) as MigrationMarker;
  } catch {
    return null;
  }
}

function writeMarker(folder: string, marker: MigrationMarker): void {
  writeFileDurable(join(folder, MIGRATION_MARKER), Buffer.from(JSON.stringify(marker)));
}
