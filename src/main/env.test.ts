import { expect, test } from "vitest";
import { applyLegacyEnv } from "./env";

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
