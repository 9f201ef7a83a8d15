import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { applyLegacyEnv, readEnvironment } from "./env";

test("variables of the former product work under their current names", () => {
  const env: Record<string, string | undefined> = {
    ZM47MAIL_ZM47_ID_URL: "a",
    ZM47_PLUGIN_DIR: "b",
    ZM47MAIL_AI_URL: "old",
    NUVELOMAIL_AI_URL: "new",
  };
  applyLegacyEnv(env);
  expect(env).toMatchObject({
    NUVELOMAIL_QJ_ID_URL: "a",
    NUVELOMAIL_PLUGIN_DIR: "b",
    NUVELOMAIL_AI_URL: "new",
    ZM47_PLUGIN_DIR: "b",
  });
});

test("local AI models are used where an earlier version stored them, until there are newer ones", () => {
  const home = mkdtempSync(join(tmpdir(), "home-"));
  vi.stubEnv("HOME", home);
  const earlier = join(home, "AppData", "Local", "Nuvelo Mail", "ai");
  const current = join(home, ".local", "share", "nuvelo-mail", "ai");
  const aiFolder = () => readEnvironment({}, [], false).localAi.folder;
  expect(aiFolder()).toBe(current);
  mkdirSync(earlier, { recursive: true });
  expect(aiFolder()).toBe(earlier);
  mkdirSync(current, { recursive: true });
  expect(aiFolder()).toBe(current);
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});
