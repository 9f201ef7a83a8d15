import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { finishMigration, migrateUserData } from "./legacyFolders";
import { composeDirInUse, legacyLikePatterns, mapLegacyPrefix, remapLegacyPath } from "./legacyPaths";

let root: string;
let former: string;
let current: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "move-"));
  former = join(root, "former");
  current = join(root, "current");
});
afterEach(() => rmSync(root, { recursive: true }));

const write = (file: string, text: string) => {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
};
const read = (...parts: string[]) => readFileSync(join(current, ...parts), "utf8");

describe("moving the data folder", () => {
  test("moves everything but locks, and removes the old folder only when told that the database opened", () => {
    write(join(former, "data/mail.sqlite"), "mail");
    write(join(former, "logs/a.log"), "old log");
    write(join(former, "lockfile"), "");
    write(join(current, "logs/b.log"), "made before");
    write(join(root, "outside"), "kept");
    symlinkSync(join(root, "outside"), join(former, "SingletonLock"));
    expect(migrateUserData(former, current)).toBe("migrated");
    expect([read("data/mail.sqlite"), read("logs/a.log")]).toEqual(["mail", "old log"]);
    expect(read(".before-migration/logs/b.log")).toBe("made before");
    expect(existsSync(former)).toBe(true);
    expect(migrateUserData(former, current)).toBe("already");

    expect(finishMigration(current)).toBe("cleaned");
    expect(existsSync(former)).toBe(false);
    expect(readFileSync(join(root, "outside"), "utf8")).toBe("kept");
    expect(finishMigration(current)).toBe("nothing");
  });

  test("resumes after an interruption, despite entries that the failed start created", () => {
    write(join(former, "secrets/key"), "former");
    write(join(former, "logs/a.log"), "former");
    write(join(current, "data/mail.sqlite"), "moved before");
    write(join(current, "logs/b.log"), "of the failed start");
    write(join(current, "secrets.partial/k"), "cut short");
    write(
      join(current, ".nuvelo-migration.json"),
      JSON.stringify({ state: "moving", from: former, at: "then" }),
    );
    expect(migrateUserData(former, current)).toBe("migrated");
    expect([read("data/mail.sqlite"), read("secrets/key"), read("logs/a.log")]).toEqual([
      "moved before",
      "former",
      "former",
    ]);
    expect(JSON.parse(read(".nuvelo-migration.json"))).toEqual({ state: "done", from: former, at: "then" });
    expect(readdirSync(current)).not.toContain("secrets.partial");
  });

  test("leaves both folders alone when each holds a database, and does nothing without one", () => {
    expect(migrateUserData(former, current)).toBe("fresh");
    write(join(current, "data/mail.sqlite"), "");
    expect(migrateUserData(former, current)).toBe("already");
    write(join(former, "data/mail.sqlite"), "");
    expect(migrateUserData(former, current)).toBe("both");
    expect(finishMigration(current)).toBe("nothing");
  });

  test("never moves a folder that is only a link to the current one", () => {
    write(join(current, "data/mail.sqlite"), "");
    symlinkSync(current, former);
    expect(migrateUserData(former, current)).toBe("already");
  });
});

describe("stored paths", () => {
  const moves = [{ from: "C:\\Users\\a\\RU47 Dure", to: "C:\\Users\\a\\Nuvelo Mail" }];

  test.each([
    ["c:/users/A/ru47 dure/data/x.bin", "C:\\Users\\a\\Nuvelo Mail\\data\\x.bin"],
    ["C:\\Users\\a\\RU47 Dure\\", "C:\\Users\\a\\Nuvelo Mail"],
    ["C:\\Users\\a\\RU47 Dure 2\\x", null],
    ["D:\\copy\\RU47 Dure\\x", null],
    ["", null],
  ])("%s leads to %s", (path, expected) => {
    expect(mapLegacyPrefix(path, moves)).toBe(expected);
  });

  test("files of a moved or copied data folder are read from where they are now", () => {
    const file = "data/compose-files/k/a.txt";
    write(join(current, file), "");
    for (const folder of ["/home/anna/.config/Nuvelo Mail", "C:\\Users\\a\\RU47 Dure", current])
      expect(remapLegacyPath(`${folder}/${file}`, current)).toBe(join(current, file));
    for (const path of ["/home/anna/Documents/a.txt", "/home/anna/data/attachments/a.txt"])
      expect(remapLegacyPath(path, current)).toBe(path);
  });

  test("only stored paths that name a former folder are looked at", () => {
    expect(legacyLikePatterns(moves)).toEqual(["%RU47 Dure%"]);
  });

  test.each([
    [["C:\\x\\Compose-Files\\K1\\a.png"], true],
    [["C:\\x\\compose-files\\k2\\a.png", null, ""], false],
    [[{}], true],
    [["/elsewhere/a.png"], false],
  ])("%j keeps the folder k1: %s", (paths, expected) => {
    expect(composeDirInUse("k1", paths)).toBe(expected);
  });
});
