import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { type Browser, chromium, type Page } from "playwright-core";
import type { RequestArgs, RequestGroup, RequestMethod, RequestResult } from "../src/bridge/contract";
import type { AccountInput } from "../src/common/records/requests";
import { CORE_FLAGS } from "../src/desktop/linux/ownNode.mjs";
import { pressLikeAHand } from "./pressLikeAHand";
import type { MailServers, MailUser } from "./servers/mailServers";

interface ProgramOptions {
  userData: string;
  display?: string;
  /** Certificate authority of the test servers. */
  ca?: string;
  env?: Record<string, string>;
  args?: string[];
  /** The core gets a process group and outputs of its own, as in a terminal that a test can close. */
  hasTerminal?: boolean;
  /** How long to wait before attaching the test tools, which slow down start-up. */
  aloneMs?: number;
}

/** The real program, started as a user would start it, with its window controlled by a test. */
export class RunningProgram {
  private constructor(
    readonly core: ChildProcess,
    public browser: Browser,
    public page: Page,
    private readonly portFile: string,
  ) {}

  static async start(options: ProgramOptions): Promise<RunningProgram> {
    // The browser chooses a free port and writes it here.
    const portFile = join(options.userData, "window", "DevToolsActivePort");
    rmSync(portFile, { force: true });
    const core = spawnCore({ ...options, args: ["--remote-debugging-port=0", ...(options.args ?? [])] });
    await sleep(options.aloneMs ?? 0);
    const browser = await connect(portFile, core);
    const page = await mailPage(browser);
    return new RunningProgram(core, browser, page, portFile);
  }

  /** Attaches to a page that has been replaced: the test tools can't continue with one that has crashed. */
  async findNewPage(): Promise<void> {
    await this.browser.close();
    this.browser = await connect(this.portFile, this.core);
    this.page = await mailPage(this.browser);
  }

  /** Makes a request as the page does. */
  ask<G extends RequestGroup, M extends RequestMethod<G>>(
    group: G,
    method: M,
    ...args: RequestArgs<G, M>
  ): Promise<RequestResult<G, M>> {
    return this.page.evaluate(
      ([name, call, given]) => {
        const { mail } = globalThis as unknown as {
          mail: Record<string, Record<string, (...a: unknown[]) => never>>;
        };
        return mail[name]![call]!(...given);
      },
      [group, method, args] as [string, string, unknown[]],
    );
  }

  /** Suspends the window's browser for `ms`, to simulate a busy machine. */
  holdUpWindow(ms: number): void {
    const { pid } = this.core;
    const [browser] = readFileSync(`/proc/${pid}/task/${pid}/children`, "utf8").split(" ").map(Number);
    process.kill(browser!, "SIGSTOP");
    setTimeout(() => process.kill(browser!, "SIGCONT"), ms);
  }

  /** Quits the program as the user's Quit command does. */
  async stop(signal: NodeJS.Signals = "SIGTERM"): Promise<void> {
    const ended =
      this.core.exitCode === null && this.core.signalCode === null ? once(this.core, "exit") : null;
    this.core.kill(signal);
    await ended;
    await this.browser.close().catch(() => {});
  }
}

export function spawnCore({
  userData,
  display,
  ca,
  env,
  args = [],
  hasTerminal = false,
}: ProgramOptions): ChildProcess {
  const extra: Record<string, string> = { ...env };
  if (display) extra.DISPLAY = display;
  if (ca) extra.NODE_EXTRA_CA_CERTS = ca;
  const output = hasTerminal ? "pipe" : "inherit";
  return spawn(
    process.execPath,
    [...CORE_FLAGS, join(process.cwd(), "dist", "core", "start.mjs"), `--user-data-dir=${userData}`, ...args],
    { env: { ...process.env, ...extra }, stdio: ["ignore", output, output], detached: hasTerminal },
  );
}

async function connect(portFile: string, core: ChildProcess): Promise<Browser> {
  for (let tries = 0; tries < 600; tries++) {
    if (core.exitCode !== null)
      throw new Error(`The program ended with ${core.exitCode} before its window opened`);
    try {
      const [port] = readFileSync(portFile, "utf8").split("\n");
      return await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    } catch {
      await sleep(100);
    }
  }
  throw new Error("The window of the program did not open");
}

async function mailPage(browser: Browser): Promise<Page> {
  for (let tries = 0; tries < 1200; tries++) {
    const pages = browser.contexts().flatMap((context) => context.pages());
    const page = pages.find((found) => found.url().startsWith("http://nuvelo.localhost/"));
    if (page) {
      await page.waitForFunction(() => "mail" in globalThis);
      // The demo is used by hand.
      if (process.env.VITEST) {
        await page.addInitScript(pressLikeAHand);
        await page.evaluate(pressLikeAHand);
      }
      return page;
    }
    await sleep(50);
  }
  throw new Error("The window does not show the program's page");
}

/** The values that a user enters in the add-account screens for a mailbox on the test servers. */
export function accountOn({ host, ports }: MailServers, user: MailUser, displayName: string): AccountInput {
  return {
    provider: "imap",
    email: user.email,
    password: user.password,
    displayName,
    imap: { host, port: ports.imaps, secure: true },
    smtp: { host, port: ports.submissions, secure: true },
  };
}
