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

  constructor(private readonly scriptPath: string) {}

  /** Asked once a run, since every probe starts PowerShell. */
  available(): Promise<boolean> {
    if (process.platform !== "win32" || process.env.NUVELOMAIL_DISABLE_HELLO === "1") {
      return Promise.resolve(false);
    }
    this.availability ??= this.run("-Check").then((answer) => answer === "Available");
    return this.availability;
  }

  async verify(): Promise<boolean> {
    return (await this.run()) === "Verified";
  }

  private async run(...args: string[]): Promise<string> {
    if (process.platform !== "win32") return "DeviceNotPresent";
    if (!existsSync(this.scriptPath)) return "Error";
    const powershell = join(
      process.env.SystemRoot ?? "C:\\Windows",
      "System32\\WindowsPowerShell\\v1.0\\powershell.exe",
    );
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
