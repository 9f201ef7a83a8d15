import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";

const TIME_LIMIT_MS = 120_000;

/** The operating system's own way to recognise its user. */
export interface HelloVerifier {
  available(): Promise<boolean>;
  verify(): Promise<boolean>;
}

export class WindowsHello implements HelloVerifier {
  private availability: Promise<boolean> | null = null;

  /** Without the folder of Windows it is never available. */
  constructor(
    private readonly scriptPath: string,
    private readonly windowsFolder: string | null,
  ) {}

  /** Asked once a run, since every probe starts PowerShell. */
  available(): Promise<boolean> {
    if (!this.windowsFolder) return Promise.resolve(false);
    this.availability ??= this.run("-Check").then((answer) => answer === "Available");
    return this.availability;
  }

  async verify(): Promise<boolean> {
    return (await this.run()) === "Verified";
  }

  private async run(...args: string[]): Promise<string> {
    if (!this.windowsFolder) return "DeviceNotPresent";
    if (!existsSync(this.scriptPath)) return "Error";
    const powershell = join(this.windowsFolder, "System32\\WindowsPowerShell\\v1.0\\powershell.exe");
    const scriptArgs = ["-ExecutionPolicy", "Bypass", "-File", this.scriptPath, ...args];
    return new Promise((resolve) => {
      execFile(
        powershell,
        ["-NoProfile", "-NonInteractive", ...scriptArgs],
        { windowsHide: true, timeout: TIME_LIMIT_MS },
        (error, stdout) => resolve(error && !stdout ? "Error" : lastLine(stdout)),
      );
    });
  }
}

function lastLine(output: string): string {
  return output.trim().split(/\r?\n/).at(-1) ?? "";
}
