import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, renameSync } from "node:fs";
import { mkdir, readdir, rename, rm } from "node:fs/promises";
import { setPriority } from "node:os";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { promisify } from "node:util";
import type { Installer } from "../desktop";
import {
  deleteDiscardedPrograms,
  discard,
  failedUpdateFile,
  fullVersionOf,
  installedProgram,
  previousProgram,
  rememberedCheckout,
} from "./installedProgram.mjs";
import { withLock } from "./lock.mjs";
import { nodeOf } from "./ownNode.mjs";

const run = promisify(execFile);
const BUILD_TIMEOUT_MS = 15 * 60_000;

/**
 * A package is the program's source as `git archive --format=tar.gz --prefix=nuvelo-mail/ TAG` writes it. It is built
 * in a folder of its own while the program runs, so that a restart only has to start it. `scripts/start.mjs` hands
 * over to it, and takes over again if it never shows its window; a version that doesn't build is never started.
 */
export class SourceInstaller implements Installer {
  private readonly program: string;
  private readonly previous: string;
  private readonly failedUpdateFile: string;
  private readonly staged: string;

  constructor(private readonly programId: string) {
    this.program = installedProgram(programId);
    this.previous = previousProgram(programId);
    this.failedUpdateFile = failedUpdateFile(programId);
    this.staged = `${this.program}.next`;
  }

  /** Takes a lock, since this user may run other instances with their own data folders. */
  async prepare(packagePath: string, version: string, signal: AbortSignal): Promise<void> {
    const folder = dirname(this.program);
    await mkdir(folder, { recursive: true });
    await withLock(folder, () => this.prepareNow(packagePath, version, signal));
  }

  private async prepareNow(packagePath: string, version: string, signal: AbortSignal): Promise<void> {
    const { staged } = this;
    if (this.isReady(version)) return;
    if (existsSync(this.failedUpdateFile) && readFileSync(this.failedUpdateFile, "utf8") === version)
      throw new Error("It did not start on this computer");
    await rm(staged, { recursive: true, force: true });
    try {
      await unpack(packagePath, staged, signal);
      if (fullVersionOf(staged) !== version) throw new Error("The update holds another version than it says");
      await build(staged, AbortSignal.any([signal, AbortSignal.timeout(BUILD_TIMEOUT_MS)]));
    } catch (error) {
      // Don't leave half a gigabyte of useless files on a disk that may be full.
      await rm(staged, { recursive: true, force: true });
      throw error;
    }
  }

  install(version: string): boolean {
    const { program, previous, staged } = this;
    if (!this.isReady(version)) return false;
    if (existsSync(previous)) discard(this.programId, previous);
    if (existsSync(program)) renameSync(program, previous);
    else mkdirSync(previous);
    renameSync(staged, program);
    return true;
  }

  /** Uses the previous version's start script, which can roll the update back. */
  restartProgram(args: readonly string[]): void {
    const [node, script] = startCommand([
      this.previous,
      rememberedCheckout(),
      runningProgram(),
      this.program,
    ]);
    spawn(node, [script, ...args], { detached: true, stdio: "ignore" }).unref();
  }

  /** Prefers the checkout: it outlasts every update, and its script can roll a broken one back. */
  loginCommand(): string[] {
    return startCommand([rememberedCheckout(), runningProgram(), this.program]);
  }

  /** Deletes the previous version, which is no longer needed for a rollback. */
  async confirmStarted(version: string): Promise<void> {
    if (fullVersionOf(this.program) !== version) return;
    if (existsSync(this.previous)) discard(this.programId, this.previous);
    await deleteDiscardedPrograms(this.programId);
  }

  /** The build moves its output into place in one step, at the very end. */
  private isReady(version: string): boolean {
    return existsSync(join(this.staged, "dist", "core")) && fullVersionOf(this.staged) === version;
  }
}

/** Not with `--strip-components`: that turns a member named `x//etc/file` into an absolute path. */
async function unpack(packagePath: string, folder: string, signal: AbortSignal): Promise<void> {
  const unpacked = `${folder}.unpacked`;
  await rm(unpacked, { recursive: true, force: true });
  await mkdir(unpacked, { recursive: true });
  try {
    await run("tar", ["-xzf", packagePath, "-C", unpacked, "--no-same-owner"], { signal });
    const [top, ...others] = await readdir(unpacked, { withFileTypes: true });
    if (!top?.isDirectory() || others.length > 0) throw new Error("The update is not a single folder");
    await rename(join(unpacked, top.name), folder);
  } finally {
    await rm(unpacked, { recursive: true, force: true });
  }
}

async function build(folder: string, signal: AbortSignal): Promise<void> {
  const script = join(folder, "scripts", "build.mjs");
  // In its own process group, so that its child processes can be killed with it.
  const child = spawn(process.execPath, [script], {
    cwd: folder,
    detached: true,
    stdio: ["ignore", "ignore", "pipe"],
  });
  const group = child.pid!;
  const stop = () => process.kill(-group);
  // Low priority, since the user may be reading mail.
  setPriority(group, 10);
  signal.addEventListener("abort", stop);
  const errors = text(child.stderr!);
  const [code] = await once(child, "close");
  signal.removeEventListener("abort", stop);
  if (code !== 0) throw new Error(`The update could not be built: ${findErrorMessage(await errors)}`);
}

/** Extracts the error message from a stack trace. */
const findErrorMessage = (errors: string) => /\b\w*Error: .*$/m.exec(errors)?.[0] ?? errors.trim();

const runningProgram = () => join(dirname(process.argv[1]!), "..", "..");

/** The command for the first of these folders that holds a program. */
function startCommand(folders: (string | undefined)[]): [node: string, script: string] {
  for (const folder of folders.filter((folder) => folder !== undefined)) {
    const [node, script] = [nodeOf(folder), join(folder, "scripts", "start.mjs")];
    if (existsSync(node) && existsSync(script)) return [node, script];
  }
  throw new Error("The program's folder is gone");
}
