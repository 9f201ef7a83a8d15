import { expect, it } from "vitest";
import { nextTurn, processInTurns } from "./turns";

it("resumes only one job per tick of the event loop, however many are running", async () => {
  let looks = 0;
  const look = () => {
    looks++;
    looking = setImmediate(look);
  };
  let looking = setImmediate(look);
  const wentOnAt: number[] = [];
  const work = async () => {
    for (let turn = 0; turn < 5; turn++) {
      await nextTurn();
      wentOnAt.push(looks);
    }
  };
  await Promise.all([work(), work(), work()]);
  clearImmediate(looking);
  expect(new Set(wentOnAt).size).toBe(15);
});

it("takes larger batches as long as they finish quickly", async () => {
  const items = Array.from({ length: 1000 }, (_, n) => n);
  const batches: number[][] = [];
  await processInTurns(items, 10, (batch) => batches.push(batch));
  expect(batches.flat()).toEqual(items);
  expect(batches[0]).toHaveLength(10);
  expect(batches.length).toBeLessThan(20);
});
