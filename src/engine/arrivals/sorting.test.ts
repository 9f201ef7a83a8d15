import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { TestEngine } from "../../../test/fixtures/engine";
import { engineWithMail } from "../../../test/fixtures/engineWithMail";
import { eventually } from "../../../test/fixtures/eventually";

let program: TestEngine;

beforeEach(() => {
  program = engineWithMail();
});
afterEach(() => program.close());

describe("first sorting", () => {
  it("keeps the user's choices and doesn't run twice", async () => {
    program.store.cats.move(["m1"], "social", "user");
    program.store.cats.move(["m2", "m3"], "forums", "guess");
    program.engine.startAll();
    const [done] = await eventually(() => {
      const states = program.payloads("sorting:status").filter(({ phase }) => phase === "done");
      return states.length > 0 && states;
    });
    expect(done!.summary).toMatchObject({ total: 3, counts: { social: 1, forums: 0 } });
    expect(done!.screen).toBe(false);

    await program.engine.stopAll();
    const { folder } = program;
    program.store.close();
    program = new TestEngine({ folder });
    program.engine.startAll();
    expect(program.payloads("sorting:status")).toEqual([]);
  });
});
