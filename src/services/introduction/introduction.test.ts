import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { TestEngine } from "../../../test/fixtures/engine";
import { anAccount } from "../../../test/fixtures/records";

let program: TestEngine;
beforeEach(() => {
  program = new TestEngine();
});
afterEach(() => program.close());

async function restart(): Promise<void> {
  await program.quit();
  program = new TestEngine({ folder: program.folder });
}

describe("the tour", () => {
  it("welcomes a newcomer once the first account is there, and never again", async () => {
    expect(program.engine.intro.status()).toEqual({ show: false, variant: "welcome" });
    program.store.upsertAccount(anAccount("anna"));
    await restart();
    expect(program.engine.intro.status()).toEqual({ show: true, variant: "welcome" });
    program.engine.intro.done();
    await restart();
    expect(program.engine.intro.status().show).toBe(false);
  });

  it("shows an existing user what is new", async () => {
    program.store.upsertAccount(anAccount("anna"));
    for (const key of ["intro.variant:1", "whatsNew.install"]) program.store.setKv(key, null);
    await restart();
    expect(program.engine.intro.status()).toEqual({ show: true, variant: "whatsnew" });
    expect(program.engine.whatsNew.status()).toEqual({ suppressed: false, seen: null, install: "upgrade" });
  });
});

it("the record of seen news only grows, and invalid input changes nothing", () => {
  const { save, status } = program.engine.whatsNew;
  const seen = (version: unknown, ids: unknown) => {
    save({ version, ids } as never);
    return status().seen;
  };
  expect(seen("latest", ["x"])).toBeNull();
  expect(seen("0.1.20", ["b", 7, "x".repeat(65)])).toEqual({ version: "0.1.20", ids: ["b"] });
  expect(seen("0.1.19", ["a"])).toEqual({ version: "0.1.20", ids: ["b", "a"] });
  expect(seen("0.1.21", "none")).toEqual({ version: "0.1.21", ids: ["b", "a"] });
  save(null as never);
  const many = Array.from({ length: 500 }, (_, n) => `${n}`);
  expect(seen("0.1.21", many)!.ids).toEqual(many);
});
