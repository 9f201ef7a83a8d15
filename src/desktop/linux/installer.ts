import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import { mkdir, rm } from "node:fs/promises";
import { setPriority } from "node:os";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { promisify } from "node:util";
import type { Installer } from "../desktop";
import { failedUpdate, formerProgram, fullVersionOf, installedProgram } from "./installedProgram.mjs";
import { inTurn } from "./systemName.mjs";

const run = promisify(execFile);
const BUILD_LIMIT_MS = 15 * 60_000;

/**
 * A package is the program's source as `git archive --format=tar.gz --prefix=nuvelo-mail/ TAG` writes it. It is built
 * in a folder of its own while the program runs, so that a restart only has to start it. `scripts/start.mjs` hands
 * over to it, and takes over again if it never shows its window; a version that doesn't build is never started.
 */
export class SourceInstaller implements Installer {
  private readonly program: string;
  private readonly former: string;
  private readonly failed: string;
  private readonly next: string;

  constructor(id: string) {
    this.program = installedProgram(id);
    this.former = formerProgram(id);
    this.failed = failedUpdate(id);
    this.next = `${this.program}.next`;
  }

  /** In turn with the other programs of this user, which run over data of their own. */
  prepare(packagePath: string, version: string, signal: AbortSignal): Promise<void> {
    return inTurn(this.next, () => this.prepareNow(packagePath, version, signal));
  }

  private async prepareNow(packagePath: string, version: string, signal: AbortSignal): Promise<void> {
    const { next } = this;
    if (this.isReady(version)) return;
    if (existsSync(this.failed) && readFileSync(this.failed, "utf8") === version)
      throw new Error("It did not start on this computer");
    await rm(next, { recursive: true, force: true });
    await mkdir(next, { recursive: true });
    try {
      await run("tar", ["-xzf", packagePath, "-C", next, "--strip-components=1"], { signal });
      if (fullVersionOf(next) !== version) throw new Error("The update holds another version than it says");
      await build(next, AbortSignal.any([signal, AbortSignal.timeout(BUILD_LIMIT_MS)]));
    } catch (error) {
      // Half a gigabyte that nobody needs, on a disk that may be full.
      await rm(next, { recursive: true, force: true });
      throw error;
    }
  }

  install(version: string): boolean {
    const { program, former, next } = this;
    if (!this.isReady(version)) return false;
    rmSync(former, { recursive: true, force: true });
    if (existsSync(program)) renameSync(program, former);
    else mkdirSync(former);
    renameSync(next, program);
    return true;
  }

  /** By the script of the version before, which can take over again. */
  start(args: readonly string[]): void {
    const here = join(dirname(process.argv[1]!), "..", "..");
    const script = [this.former, here, this.program].map(startScript).find(existsSync)!;
    spawn(process.execPath, [script, ...args], { detached: true, stdio: "ignore" }).unref();
  }

  async keep(version: string): Promise<void> {
    if (fullVersionOf(this.program) !== version) return;
    const gone = `${this.former}.gone`;
    await rm(gone, { recursive: true, force: true });
    if (!existsSync(this.former)) return;
    // In one step: half of it must never be put back.
    renameSync(this.former, gone);
    await rm(gone, { recursive: true, force: true });
  }

  /** The build puts its result there in one step, as its last. */
  private isReady(version: string): boolean {
    return existsSync(join(this.next, "dist", "core")) && fullVersionOf(this.next) === version;
  }
}

async function build(folder: string, signal: AbortSignal): Promise<void> {
  const script = join(folder, "scripts", "build.mjs");
  // In a process group, so that the processes it starts can be ended with it.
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
  if (code !== 0) throw new Error(`The update could not be built: ${whatWentWrong(await errors)}`);
}

/** Of a stack only the reason. */
const whatWentWrong = (errors: string) => /\b\w*Error: .*$/m.exec(errors)?.[0] ?? errors.trim();

const startScript = (folder: string) => join(folder, "scripts", "start.mjs");
