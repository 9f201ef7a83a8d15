import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { UserCheck } from "../desktop";

const TIMEOUT_MS = 120_000;

/** Windows Hello, called through a PowerShell script. */
export class WindowsHello implements UserCheck {
  private availability: Promise<boolean> | null = null;

  constructor(
    private readonly script: string,
    private readonly windowsFolder: string,
  ) {}

  /** Checked once per run, since every check starts PowerShell. */
  available(): Promise<boolean> {
    this.availability ??= this.run("-Check").then((answer) => answer === "Available");
    return this.availability;
  }

  async verify(): Promise<boolean> {
    return (await this.run()) === "Verified";
  }

  private async run(...args: string[]): Promise<string> {
    if (!existsSync(this.script)) return "Error";
    const powershell = join(this.windowsFolder, "System32\\WindowsPowerShell\\v1.0\\powershell.exe");
    const scriptArgs = ["-ExecutionPolicy", "Bypass", "-File", this.script, ...args];
    return new Promise((resolve) => {
      execFile(
        powershell,
        ["-NoProfile", "-NonInteractive", ...scriptArgs],
        { windowsHide: true, timeout: TIMEOUT_MS },
        (error, stdout) => resolve(error && !stdout ? "Error" : lastLine(stdout)),
      );
    });
  }
}

function lastLine(output: string): string {
  return output.trim().split(/\r?\n/).at(-1) ?? "";
}
