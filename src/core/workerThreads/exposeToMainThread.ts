import { parentPort } from "node:worker_threads";
import { CodedError } from "../../common/codedError";
import type { Failure, Job, Reply, Work } from "./workThread";

/** Runs these functions for the thread that called `createThreadProxy`. */
export function exposeToMainThread(work: Work): void {
  parentPort?.on("message", async ({ id, name, args }: Job) => {
    const reply: Reply = await work[name]!(...(args as never[])).then(
      (result) => ({ id, result }),
      (error: Error) => ({ id, error: failureOf(error) }),
    );
    parentPort?.postMessage(reply, [...new Set(transferableBuffers(reply))]);
  });
}

function failureOf(error: Error): Failure {
  const { message } = error;
  return error instanceof CodedError ? { message, code: error.code, detail: error.detail } : { message };
}

/** The memory of large byte arrays, which moves to the other thread: copying it would block that one. */
function transferableBuffers(value: unknown): ArrayBuffer[] {
  if (value instanceof Uint8Array) {
    const { buffer, byteLength } = value;
    return buffer instanceof ArrayBuffer && buffer.byteLength === byteLength ? [buffer] : [];
  }
  return value !== null && typeof value === "object" ? Object.values(value).flatMap(transferableBuffers) : [];
}
