import { fork } from "node:child_process";
import type { ForkOptions, Worker } from "./desktop";

/** A process of its own for one task, with messages both ways. It ends with this one. */
export function forkWorker(script: string, { name, output, env }: ForkOptions): Worker {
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
      child.on("exit", listener);
      return () => void child.off("exit", listener);
    },
    kill: () => void child.kill(),
  };
}
