import { fork } from "node:child_process";
import { constants } from "node:os";
import type { ForkOptions, WorkerProcess } from "./desktop";

/** Shells add this to the number of the signal that killed a process. */
const SIGNALLED = 128;

/** Starts a child process for one task, with messages in both directions. It exits with this process. */
export function forkWorker(script: string, { name, output, env }: ForkOptions): WorkerProcess {
  const io = output ? "inherit" : "ignore";
  const child = fork(script, [], {
    env: { ...process.env, ...env },
    execArgv: [`--title=${name}`],
    serialization: "advanced",
    stdio: ["ignore", io, io, "ipc"],
  });
  child.on("error", (error) => console.error(`[desktop] ${name}:`, error.message));
  return {
    get pid() {
      return child.pid;
    },
    post: (message) => {
      if (child.connected) child.send(message as object);
    },
    onMessage(listener) {
      child.on("message", listener);
      return () => void child.off("message", listener);
    },
    onExit(listener) {
      const onExit = (code: number | null, signal: NodeJS.Signals | null) =>
        listener(code ?? SIGNALLED + constants.signals[signal!]);
      child.on("exit", onExit);
      return () => void child.off("exit", onExit);
    },
    kill: () => void child.kill(),
  };
}
