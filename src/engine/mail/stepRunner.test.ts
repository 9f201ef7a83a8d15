import { expect, it } from "vitest";
import { nextTurn } from "../../core/turns";
import type { EngineContext } from "../context";
import { StepRunner } from "./stepRunner";

it("reports folders that change at every step only now and then", async () => {
  const told: string[] = [];
  const context = {
    store: { waitForWriteTurn: nextTurn },
    deferFolderEvents: (changed: Map<string, string>, work: () => unknown) => {
      for (const folder of ["inbox", "archive"]) changed.set(folder, "me");
      return work();
    },
    announceFolderChange: (_: string, folder: string) => told.push(folder),
  };
  const steps = new StepRunner(context as unknown as EngineContext);
  let turns = 0;
  const workForAWhile = () => {
    turns++;
    const end = performance.now() + 6;
    while (performance.now() < end);
  };
  await steps.changeInBatches(Array(1500).fill("mail"), workForAWhile);
  await steps.announceFolders();
  expect(new Set(told).size).toBe(2);
  expect(told.length).toBeLessThan(turns);
});
