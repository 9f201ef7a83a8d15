import { expect, it } from "vitest";
import { Rounds } from "./rounds";

it("never misses a call, not even at the moment a round ends", async () => {
  for (let ticks = 0; ticks < 6; ticks++) {
    let begun = 0;
    const rounds = new Rounds(async () => {
      begun++;
      await null;
    });
    void rounds.run();
    for (let tick = 0; tick < ticks; tick++) await null;
    const before = begun;
    await rounds.run();
    expect(begun, `asked after ${ticks} ticks`).toBe(before + 1);
  }
});

it("runs one round at a time, and one more for all calls made meanwhile", async () => {
  let running = 0;
  let begun = 0;
  const rounds = new Rounds(async () => {
    expect(++running).toBe(1);
    begun++;
    await new Promise((resolve) => setTimeout(resolve));
    running--;
  });
  await Promise.all([rounds.run(), rounds.run(), rounds.run()]);
  expect(begun).toBe(2);
});

it("continues after a failure", async () => {
  const outcomes = [Promise.reject(new Error("no line")), Promise.resolve()];
  const rounds = new Rounds(() => outcomes.shift()!);
  await expect(rounds.run()).rejects.toThrow("no line");
  await rounds.run();
  expect(outcomes).toEqual([]);
});
