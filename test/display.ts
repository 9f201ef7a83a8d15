import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";

export interface TestDisplay {
  /** For the environment variable DISPLAY. */
  display: string;
  stop(): Promise<void>;
}

/** A screen that nobody sees, with a window manager, on a display number that was free. */
export async function startDisplay(size = "1600x1000"): Promise<TestDisplay> {
  const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", `${size}x24`, "-nolisten", "tcp"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  const [number] = (await once(server.stdio[3] as Readable, "data")) as [Buffer];
  const display = `:${String(number).trim()}`;
  const manager = spawn("openbox", [], { env: { ...process.env, DISPLAY: display }, stdio: "ignore" });
  await once(manager, "spawn");
  return {
    display,
    async stop() {
      await end(manager);
      await end(server);
    },
  };
}

async function end(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  const gone = once(child, "exit");
  child.kill();
  await gone;
}
