import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { buildThread } from "../../../test/fixtures/builtThread";
import { createThreadProxy } from "./workThread";

const SCRIPT = `
  import { parentPort } from "node:worker_threads";
  parentPort.on("message", ({ id, name }) => {
    if (name === "hang") while (true);
    if (name === "crash") throw new Error("crashed");
    parentPort.postMessage({ id, result: name });
  });
`;

it("fails the job that blocks or kills the thread, and still runs the others", async () => {
  const folder = mkdtempSync(join(tmpdir(), "thread-"));
  const script = join(folder, "thread.mjs");
  writeFileSync(script, SCRIPT);
  const work = createThreadProxy<Record<string, () => Promise<unknown>>>(script, 4000);
  const ends = await Promise.allSettled([
    work.first!(),
    work.hang!(),
    work.second!(),
    work.crash!(),
    work.third!(),
  ]);
  rmSync(folder, { recursive: true });
  expect(ends.map((end) => (end.status === "fulfilled" ? end.value : end.reason.message))).toEqual([
    "first",
    "took too long",
    "second",
    "crashed",
    "third",
  ]);
});

it("doesn't blame a job that only waits for another one", async () => {
  const folder = mkdtempSync(join(tmpdir(), "thread-"));
  const source = join(folder, "source.ts");
  writeFileSync(
    source,
    `import { exposeToMainThread } from "${join(import.meta.dirname, "exposeToMainThread.ts")}";
    import { oneAtATime } from "${join(import.meta.dirname, "oneAtATime.ts")}";
    exposeToMainThread(oneAtATime({
      slow: async () => new Promise((resolve) => setTimeout(resolve, 500, "slow")),
      hang: async () => { while (true); },
    }));`,
  );
  const thread = await buildThread(source);
  const work = createThreadProxy<Record<string, () => Promise<unknown>>>(thread.script, 4000);
  const ends = await Promise.allSettled([work.slow!(), work.hang!()]);
  thread.remove();
  rmSync(folder, { recursive: true });
  expect(ends.map(({ status }) => status)).toEqual(["fulfilled", "rejected"]);
});
