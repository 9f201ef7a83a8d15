import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";

export interface TestDisplay {
  /** For the environment variable DISPLAY. */
  display: string;
  stop(): Promise<void>;
}

/** Starts a virtual screen with a window manager, on a free display number. */
export async function startDisplay(size = "1600x1000", ...switches: string[]): Promise<TestDisplay> {
  const server = spawn(
    "Xvfb",
    ["-displayfd", "3", "-screen", "0", `${size}x24`, "-nolisten", "tcp", ...switches],
    {
      stdio: ["ignore", "ignore", "ignore", "pipe"],
    },
  );
  const [number] = (await once(server.stdio[3] as Readable, "data")) as [Buffer];
  const display = `:${String(number).trim()}`;
  const manager = spawn("openbox", [], { env: { ...process.env, DISPLAY: display }, stdio: "ignore" });
  await once(manager, "spawn");
  return {
    display,
    async stop() {
      await endProcess(manager);
      await endProcess(server);
    },
  };
}

export interface TestBus {
  /** For the environment variable DBUS_SESSION_BUS_ADDRESS. */
  address: string;
  stop(): Promise<void>;
}

/** Starts a session bus that activates no services automatically, so a test has only those that it starts. */
export async function startBus(): Promise<TestBus> {
  const folder = mkdtempSync(join(tmpdir(), "nuvelo-bus-"));
  const config = join(folder, "bus.conf");
  writeFileSync(
    config,
    `<busconfig>
      <type>session</type><listen>unix:dir=${folder}</listen><auth>EXTERNAL</auth>
      <policy context="default">
        <allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/>
      </policy>
    </busconfig>`,
  );
  const daemon = spawn("dbus-daemon", [`--config-file=${config}`, "--nofork", "--print-address"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  const [address] = (await once(daemon.stdout!, "data")) as [Buffer];
  return {
    address: String(address).trim(),
    async stop() {
      await endProcess(daemon);
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

export async function endProcess(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  const gone = once(child, "exit");
  child.kill();
  await gone;
}
